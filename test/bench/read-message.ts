import { parseInlineMarkdown } from '#src/chat/render/text/markdown/parse-inline-markdown.ts';
import { tokenizeContent } from '#src/chat/render/text/tokenize-content.ts';

/** What the app does with a message's text before rendering it. */
export function readMessage(content: string): void {
  const event = { id: '', pubkey: '', kind: 9, tags: [], content };
  for (const token of tokenizeContent(event, undefined, false, true)) {
    if (token.type === 'text') parseInlineMarkdown([token.value]);
  }
}
