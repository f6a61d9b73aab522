// One line of the message that is answered.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { toHexPubkey } from '#src/core/nostr/nip19.ts';

export type PreviewPiece =
  | { readonly type: 'text'; readonly text: string }
  | { readonly type: 'mention'; readonly pubkey: Pubkey };

/** Stands for an address. */
const CLIP = '📎';
/** More never fits into the line, and every mention is a profile to load. */
const MAX_CHARS = 400;
const PERSON = /((?:nostr:)?(?:npub1|nprofile1)[02-9ac-hj-np-z]+)/i;

/** With `hidesMedia`, where a picture stands beside the line, addresses leave no trace. */
export function previewPieces(content: string, hidesMedia: boolean): readonly PreviewPiece[] {
  const text = content.replace(/https?:\/\/\S+/g, hidesMedia ? '' : CLIP).slice(0, MAX_CHARS);
  const pieces = text
    .split(PERSON)
    .map((piece, index): PreviewPiece => {
      const pubkey = index % 2 === 1 ? toHexPubkey(piece.replace(/^nostr:/i, '')) : undefined;
      return pubkey ? { type: 'mention', pubkey } : { type: 'text', text: piece };
    })
    .filter((piece) => piece.type === 'mention' || piece.text !== '');
  if (pieces.some((piece) => piece.type === 'mention' || piece.text.trim() !== '')) return pieces;
  return hidesMedia ? [] : [{ type: 'text', text: CLIP }];
}
