import { normalizeRelayUrl } from '#src/core/config/relay-url.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { parseNostrId } from '#src/core/nostr/nostr-id.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { GROUP_METADATA_KIND } from '#src/core/nostr/kinds.ts';
import { parseGroupAddress } from '#src/chat/render/text/links/group-address.ts';
import { parseVelkInviteLink, type VelkInvite } from '#src/chat/render/text/links/velk-invite-link.ts';
import type { GroupAddress } from '#src/chat/render/text/types.ts';
import { parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import type { ParsedInviteLink } from '#src/community/protocol/invites/types.ts';

/** Where a pasted text leads. */
export type AddTarget =
  | { readonly kind: 'group'; readonly group: GroupAddress }
  | { readonly kind: 'workspace'; readonly invite: VelkInvite }
  | { readonly kind: 'community'; readonly invite: ParsedInviteLink }
  | { readonly kind: 'relay'; readonly relay: RelayUrl };

/** Users may paste a secret key by mistake, which no DNS server may see. */
const NOSTR_ID = /^(?:nostr:)?(?:nsec|ncryptsec|npub|nprofile|note|nevent|naddr|nrelay)1/i;

export function detectAddTarget(text: string): AddTarget | undefined {
  const group = parseGroupInviteLink(text);
  if (group) return { kind: 'group', group };
  const isId = NOSTR_ID.test(text.trim());
  const address = isId ? undefined : parseGroupAddress(text);
  if (address && isServerAddress(address.relay)) return { kind: 'group', group: address };
  const workspace = parseVelkInviteLink(text);
  if (workspace) return { kind: 'workspace', invite: workspace };
  const invite = parseInviteLink(text);
  if (invite) return { kind: 'community', invite };
  const relay = isId ? undefined : normalizeRelayUrl(text);
  return relay && isServerAddress(relay) ? { kind: 'relay', relay } : undefined;
}

/** Equal for all texts that lead to the same place. */
export function addTargetKey(target: AddTarget): string {
  switch (target.kind) {
    case 'group':
      return ['group', target.group.relay, target.group.groupId, target.group.inviteCode ?? ''].join(' ');
    case 'workspace':
      return ['workspace', target.invite.origin, target.invite.code].join(' ');
    case 'community':
      return ['community', target.invite.naddr, ...target.invite.token].join(' ');
    case 'relay':
      return ['relay', target.relay].join(' ');
  }
}

/** Parses the naddr of a group's metadata, as other apps share it, with an invite code after "?". */
function parseGroupInviteLink(text: string): GroupAddress | undefined {
  const [naddr = '', ...query] = text
    .trim()
    .replace(/^nostr:/i, '')
    .split('?');
  const id = parseNostrId(naddr);
  if (id?.kind !== 'addr' || id.addr.kind !== GROUP_METADATA_KIND) return undefined;
  const relay = normalizeRelayUrl(id.relays[0] ?? '');
  const inviteCode = new URLSearchParams(query.join('?').split('#', 1)[0]).get('invite') || undefined;
  return relay && { relay, groupId: id.addr.identifier, inviteCode };
}

/** Single words aren't hosts, except `localhost`. With an "@", the text is a person's address. */
function isServerAddress(relay: RelayUrl): boolean {
  const url = parseUrl(relay);
  return url !== undefined && !url.username && !url.password && /[.:]|^localhost$/.test(url.hostname);
}
