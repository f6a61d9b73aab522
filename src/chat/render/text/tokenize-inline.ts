import { HAS_GROUP_PAGES } from '#src/core/config/build-config.ts';
import { normalizeRelayUrl } from '#src/core/config/relay-url.ts';
import { isMagnetLink } from '#src/core/urls/magnet-link.ts';
import { inlinePieceFinder, type InlinePiece } from './find-inline-pieces.ts';
import { decodeSegment } from './links/decode-segment.ts';
import { parseNostrId } from '#src/core/nostr/nostr-id.ts';
import { isNsiteLink } from './links/nsite-link.ts';
import { readAddress } from './read-address.ts';
import type { Reading, Surroundings, Tokenization } from './tokenization.ts';
import { withoutTrailing } from '#src/core/without-trailing.ts';
import { GROUP_METADATA_KIND } from '#src/core/nostr/kinds.ts';
import type { MessageToken } from './types.ts';

/**
 * Splits text into plain text and other pieces. `lineGoesOn` means that something follows on its last line, where links
 * get no card.
 */
export function tokenizeInline(text: string, state: Tokenization, lineGoesOn = false): MessageToken[] {
  const findPiece = inlinePieceFinder(text);
  if (!findPiece) return text ? [{ type: 'text', value: text }] : [];
  const tokens: MessageToken[] = [];
  let textStart = 0;
  let at = 0;
  const addText = (end: number) => {
    if (end > textStart) tokens.push({ type: 'text', value: text.slice(textStart, end) });
  };
  for (let piece = findPiece(at); piece && state.budget.pieces >= 0; piece = findPiece(at)) {
    state.budget.pieces--;
    const reading = readPiece(piece, { text, textStart, lineGoesOn }, state);
    at = reading?.end ?? piece.end;
    if (!reading) continue;
    addText(reading.start);
    tokens.push(reading.token);
    textStart = at;
  }
  addText(text.length);
  return tokens;
}

/** `undefined` if the piece turns out to be plain text. */
function readPiece(piece: InlinePiece, around: Surroundings, state: Tokenization): Reading | undefined {
  const { start, end, value } = piece;
  switch (piece.kind) {
    case 'image':
    case 'address':
      return readAddress(piece, around, state);
    case 'invoice':
      return { token: { type: 'lightning-invoice', invoice: value.toLowerCase() }, start, end };
    case 'hashtag': {
      const raw = around.text.slice(start, end);
      return { token: { type: 'hashtag', tag: raw.slice(1), raw }, start, end };
    }
    case 'cashu':
      return { token: { type: 'cashu-token', raw: value }, start, end };
    case 'uri': {
      const url = withoutTrailing(value, `.,;:!?)]'"`);
      const type = uriType(url);
      return type && { token: { type, url }, start, end: start + url.length };
    }
    case 'id':
      return readId(piece, around.text);
  }
}

function uriType(url: string): 'magnet-link' | 'nsite-link' | 'payment-link' | undefined {
  if (isMagnetLink(url)) return 'magnet-link';
  if (isNsiteLink(url)) return 'nsite-link';
  return /^(?:bitcoin|lightning):./i.test(url) ? 'payment-link' : undefined;
}

function readId({ start, end, value }: InlinePiece, text: string): Reading | undefined {
  const id = parseNostrId(value);
  switch (id?.kind) {
    case 'profile':
      return { token: { type: 'mention', pubkey: id.pubkey }, start, end };
    case 'event':
      return { token: { type: 'nevent-embed', eventId: id.eventId, relays: id.relays, author: id.author }, start, end };
    case 'addr': {
      const { addr, relays } = id;
      const relay = addr.kind === GROUP_METADATA_KIND ? normalizeRelayUrl(relays[0] ?? '') : undefined;
      if (!relay) return { token: { type: 'naddr-embed', addr, relays }, start, end };
      if (!HAS_GROUP_PAGES) return undefined;
      const code = /^\?invite=(\S*)/.exec(text.slice(end))?.[1];
      const written = code === undefined ? undefined : withoutTrailing(code, '.,;:!?)]');
      const groupEnd = end + (written === undefined ? 0 : '?invite='.length + written.length);
      const inviteCode = written && (decodeSegment(written) ?? written);
      const group = { relay, groupId: addr.identifier, inviteCode: inviteCode || undefined };
      return { token: { type: 'group-invite-embed', url: text.slice(start, groupEnd), group }, start, end: groupEnd };
    }
    case undefined:
      return undefined;
  }
}
