// One line of the answered message: its text without markdown and without spoilers.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { toHexPubkey } from '#src/core/nostr/nip19.ts';
import { parseInlineMarkdown, type InlineNode } from '#src/chat/render/text/markdown/parse-inline-markdown.ts';
import { parseMarkdownBlocks } from '#src/chat/render/text/markdown/parse-markdown-blocks.ts';
import type { MarkdownBlock } from '#src/chat/render/text/markdown/types.ts';

export type PreviewPiece =
  | { readonly type: 'text'; readonly text: string }
  | { readonly type: 'spoiler' }
  | { readonly type: 'mention'; readonly pubkey: Pubkey };

/** Replaces URLs. */
const CLIP = '📎';
/** The line never has room for more, and each mention causes a profile to load. */
const MAX_CHARS = 400;
/** Closing markdown marks may follow late, so more is parsed than shown. */
const MAX_READ_CHARS = 4_000;
const NAMED_LINK = /\[([^[\]\n]{1,200})\]\(https?:\/\/[^\s()]{1,2000}\)/g;
const CODE = /`+([^`\n]+)`+/g;
const PERSON = /((?:nostr:)?(?:npub1|nprofile1)[02-9ac-hj-np-z]+)/i;

/** If `hidesMedia` is set, because a thumbnail is shown beside the line, URLs are removed entirely. */
export function previewPieces(content: string, hidesMedia: boolean): readonly PreviewPiece[] {
  const pieces: PreviewPiece[] = [];
  let left = MAX_CHARS;
  const text = content.replace(NAMED_LINK, '$1').replace(/https?:\/\/\S+/g, hidesMedia ? '' : CLIP);
  for (const piece of wordsOf(text)) {
    if (left <= 0) break;
    if (piece.type === 'text') for (const part of splitMentions(piece.text.slice(0, left))) pieces.push(part);
    else pieces.push(piece);
    left -= piece.type === 'text' ? piece.text.length : 1;
  }
  if (pieces.some((piece) => piece.type !== 'text' || piece.text.trim() !== '')) return pieces;
  return hidesMedia ? [] : [{ type: 'text', text: CLIP }];
}

type Text = Extract<PreviewPiece, { readonly type: 'text' }>;
type Word = Exclude<PreviewPiece, { readonly type: 'mention' }>;
const isText = (word: Word): word is Text => word.type === 'text';

function wordsOf(content: string): Word[] {
  const read = content.slice(0, MAX_READ_CHARS);
  const words = parseMarkdownBlocks(read).flatMap(wordsOfBlock);
  if (read === content) return words;
  // A spoiler may end beyond the part that was parsed, so an unclosed one hides the rest.
  const opened = words.findLastIndex((word) => isText(word) && word.text.includes('||'));
  const last = words[opened];
  if (!last || !isText(last)) return words;
  return [...words.slice(0, opened), { type: 'text', text: last.text.slice(0, last.text.lastIndexOf('||')) }];
}

function wordsOfBlock(block: MarkdownBlock): Word[] {
  switch (block.type) {
    case 'text':
    case 'subtext':
    case 'heading':
      return inLine(block.text);
    case 'code':
      return [{ type: 'text', text: `${block.code} ` }];
    case 'math':
      return [{ type: 'text', text: `${block.raw} ` }];
    case 'quote':
      return block.blocks.flatMap(wordsOfBlock);
    case 'list':
      return block.items.flatMap((item, index) => [
        ...inLine(item),
        ...(block.children?.[index] ? wordsOfBlock(block.children[index]) : []),
      ]);
    case 'table':
      return [block.header, ...block.rows].flat().flatMap(inLine);
    case 'rule':
      return [];
  }
}

const inLine = (text: string): Word[] => [
  ...parseInlineMarkdown([text]).flatMap(wordsOfNode),
  // Separates the block from the next one on the same line.
  { type: 'text', text: ' ' },
];

function wordsOfNode(node: InlineNode): Word[] {
  if (node.type === 'text') return [{ type: 'text', text: node.value.replace(CODE, '$1') }];
  if (node.type === 'spoiler') return [{ type: 'spoiler' }];
  return 'children' in node ? node.children.flatMap(wordsOfNode) : [];
}

const splitMentions = (text: string): PreviewPiece[] =>
  text
    .split(PERSON)
    .map((piece, index): PreviewPiece => {
      const pubkey = index % 2 === 1 ? toHexPubkey(piece.replace(/^nostr:/i, '')) : undefined;
      return pubkey ? { type: 'mention', pubkey } : { type: 'text', text: piece };
    })
    .filter((piece) => piece.type !== 'text' || piece.text !== '');
