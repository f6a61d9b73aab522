// Links whose codecs belong to other parts of the program. A message only needs to know that they are some.
import { INVITE_BUNDLE_KIND } from '#src/community/protocol/kinds.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { decodeSegment } from './links/decode-segment.ts';
import { parseNostrId } from './links/nostr-id.ts';

/** An invite to an encrypted community, also one whose secret part is damaged. */
export function isInviteLink(text: string): boolean {
  const trimmed = text.trim();
  const bare = /^naddr1[a-z0-9]/i.test(trimmed) ? trimmed.split('#', 1)[0] : undefined;
  const id = parseNostrId(bare ?? invitePathOf(trimmed) ?? '');
  return id?.kind === 'addr' && id.addr.kind === INVITE_BUNDLE_KIND && id.addr.identifier === '';
}

function invitePathOf(text: string): string | undefined {
  const path = text.includes('/invite/') ? parseUrl(text)?.pathname : undefined;
  return path?.startsWith('/invite/') ? decodeSegment(path.slice('/invite/'.length).replace(/\/$/, '')) : undefined;
}

/** Addresses that a wallet can pay. No wallet reads them yet, so they stay text. */
export const isPaymentUri = (_text: string): boolean => false;
