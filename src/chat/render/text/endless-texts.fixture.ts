// Texts that make a careless parser start over at each character: a repeated fragment, followed by an end that never
// matches.
import { parseInlineMarkdown } from './markdown/parse-inline-markdown.ts';
import { renderTokenCache } from './render-token-cache.ts';
import { buildTextMentionIndex, splitTextMentions } from './text-mentions.ts';
import { tokenizeContent } from './tokenize-content.ts';

export const ENDLESS_FRAGMENTS: readonly string[] = [
  ['`', '``` ', '~~~a\n', '[', '![', '[a](', '](http://a', '![](http://a', 'a.', 'a.bc/ ', '/', '$', '$a ', '$$\n'],
  ['*', '** ', '*a', '_a', '||', '\\', '> ', '>', '- - ', '  - a\n', '|', '|-|\n', '#', '# ', '#a-', '@', '@a ', ' '],
  ['npub1q', 'lnbc1', 'cashuA', 'https://', 'https://a.b?', 'magnet:?', 'http://a)', '?invite=..', '=', '\n', '.'],
].flat();

/** Returns a function that runs all processing before rendering on such a text of about twice the given length. */
export function endlessText(fragment: string, length: number): () => void {
  const names = { name: fragment.repeat(10), display_name: 'a'.repeat(60) };
  const index = buildTextMentionIndex([['ab'.repeat(32), names]]);
  const run = fragment.repeat(length / fragment.length);
  const content = `[${run}x](https://a.example/) ${run}x`;
  return () => {
    renderTokenCache.clear();
    tokenizeContent({ id: '', pubkey: '', kind: 9, tags: [], content }, undefined, false, true);
    parseInlineMarkdown([content]);
    splitTextMentions(content, index);
  };
}
