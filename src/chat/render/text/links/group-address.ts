import { normalizeRelayUrl } from '#src/core/config/relay-url.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import type { GroupAddress, MessageToken } from '../types.ts';
import { decodeSegment } from './decode-segment.ts';

/** Parses a relay's URL, an apostrophe and a group's id, optionally followed by "?" and an invite code. */
export function parseGroupAddress(text: string): GroupAddress | undefined {
  const [address = '', ...query] = text.trim().split('?');
  const apostrophe = address.lastIndexOf("'");
  const id = address.slice(apostrophe + 1);
  if (apostrophe < 1 || !id || /[\s/#]/.test(id)) return undefined;
  const relay = normalizeRelayUrl(address.slice(0, apostrophe));
  const groupId = decodeSegment(id);
  if (!relay || groupId === undefined) return undefined;
  const parameters = new URLSearchParams(query.join('?').split('#', 1)[0]);
  return { relay, groupId, inviteCode: parameters.get('invite') || parameters.get('code') || undefined };
}

export function groupRoutePath({ relay, groupId, inviteCode }: GroupAddress): string {
  const path = buildRoutePath({ kind: 'nip29', relayUrl: relay, groupId });
  // The code comes from a message and may contain a lone surrogate, for which the encoder throws.
  return inviteCode ? `${path}?invite=${encodeURIComponent(inviteCode.replace(/\p{Surrogate}/gu, '\uFFFD'))}` : path;
}

/** A group's card if the address ends its line, otherwise a link. */
export const groupLinkToken = (url: string, group: GroupAddress, alone: boolean): MessageToken =>
  alone ? { type: 'group-invite-embed', url, group } : { type: 'self-link', url, path: groupRoutePath(group) };
