import { HAS_GROUP_PAGES } from '#src/core/config/build-config.ts';
import { isInviteLink } from '#src/shell/routes/invite-address.ts';
import { sanitizeUrl } from '#src/core/urls/sanitize-url.ts';
import { splitTrailingPunctuation, stripUrlTrackingParams } from '#src/core/urls/tracking-params.ts';
import { parseSovraGiftUrl } from '#src/personal/sovra/gift-link.ts';
import { mediaToken } from './attachment-tokens.ts';
import type { InlinePiece } from './find-inline-pieces.ts';
import { parseEventLink } from './links/event-link.ts';
import { groupLinkToken, parseGroupAddress } from './links/group-address.ts';
import { parseSelfLink } from './links/self-link.ts';
import { isVelkInviteLink } from './links/velk-invite-link.ts';
import { isIcannDomain } from './markdown/icann-domain.ts';
import type { Reading, Surroundings, Tokenization } from './tokenization.ts';
import type { GroupAddress, MessageToken } from './types.ts';

/** Converts an address in a text to an image, player, card, mention or link. */
export function readAddress(piece: InlinePiece, around: Surroundings, state: Tokenization): Reading | undefined {
  const isImage = piece.kind === 'image';
  const written = isImage ? piece.value : splitTrailingPunctuation(piece.value).url;
  const hasScheme = /^(?:https?|wss?):\/\//i.test(written);
  if (!hasScheme && !isIcannDomain(written.slice(0, written.indexOf('/')).toLowerCase())) return undefined;

  const { text, textStart } = around;
  const { start } = piece;
  const end = isImage ? piece.end : start + written.length;
  const address = hasScheme ? written : `https://${written}`;
  const isRelay = /^ws/i.test(address);
  const group = isRelay ? parseGroupAddress(address) : undefined;
  if (group ? !HAS_GROUP_PAGES : !isOpenAddress(address)) return undefined;
  const url = state.imeta.has(address) || !state.stripTracking ? address : stripUrlTrackingParams(address);

  // Angle brackets around a link suppress its preview. They are removed.
  if (!isImage && start > textStart && text[start - 1] === '<' && text[end] === '>') {
    return { token: isRelay ? relayToken(url, group, false) : bracketedToken(url), start: start - 1, end: end + 1 };
  }
  const alone = endsLine(text, end, around.lineGoesOn);
  if (isRelay) return { token: relayToken(url, group, alone), start, end };
  const declaredType = state.declaredTypes.size > 0 ? state.declaredTypes.get(sanitizeUrl(url) ?? '') : undefined;
  const media = mediaToken(url, state.imeta.get(url), declaredType, isImage);
  return { token: media ?? linkToken(url, alone, state), start, end };
}

/**
 * "https://bank.example@evil.example" leads to the host after the "@", which few people know. Such addresses remain
 * text.
 */
const isOpenAddress = (address: string): boolean => URL.canParse(address) && !/^[a-z]+:\/\/[^/?#]*@/i.test(address);

const relayToken = (url: string, group: GroupAddress | undefined, alone: boolean): MessageToken =>
  group ? groupLinkToken(url, group, alone) : { type: 'relay-link', url };

function bracketedToken(url: string): MessageToken {
  const selfLink = isInviteLink(url) ? undefined : parseSelfLink(url);
  if (selfLink?.kind === 'profile') return { type: 'mention', pubkey: selfLink.pubkey };
  return selfLink ? { type: 'self-link', url, path: selfLink.path } : { type: 'inline-link', url };
}

/** A link only gets a card if it ends its line; events always get one. */
function linkToken(url: string, alone: boolean, state: Tokenization): MessageToken {
  const giver = alone ? parseSovraGiftUrl(url) : undefined;
  if (giver) return { type: 'gift-embed', url, from: giver };
  if (isInviteLink(url)) {
    state.invites.set(url, alone || state.invites.get(url) === true);
    return { type: alone ? 'invite-embed' : 'inline-link', url };
  }
  const selfLink = parseSelfLink(url);
  if (selfLink?.kind === 'profile') return { type: 'mention', pubkey: selfLink.pubkey };
  if (selfLink && alone) return { type: 'self-chat-embed', url, route: selfLink.route, path: selfLink.path };
  if (selfLink) return { type: 'self-link', url, path: selfLink.path };
  if (HAS_GROUP_PAGES && isVelkInviteLink(url)) return { type: alone ? 'velk-invite-embed' : 'inline-link', url };
  const event = parseEventLink(url);
  if (event?.kind === 'addr') return { type: 'naddr-embed', addr: event.addr, relays: event.relays, url };
  if (event) {
    return { type: 'nevent-embed', eventId: event.eventId, relays: event.relays, author: event.author, sourceUrl: url };
  }
  return { type: alone ? 'link-embed' : 'inline-link', url };
}

const endsLine = (text: string, end: number, lineGoesOn: boolean): boolean => {
  const rest = /^[^\S\n]*(\n?)/.exec(text.slice(end));
  return Boolean(rest?.[1]) || (!lineGoesOn && end + (rest?.[0].length ?? 0) === text.length);
};
