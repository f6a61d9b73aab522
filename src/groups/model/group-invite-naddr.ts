import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { GROUP_METADATA_KIND } from '#src/core/nostr/kinds.ts';
import { safeNaddrEncode } from '#src/core/nostr/nip19.ts';

export interface GroupInvite {
  readonly relayKey: Pubkey;
  readonly relay: RelayUrl;
  readonly groupId: string;
  readonly inviteCode?: string | undefined;
}

/** An invite that other apps can read too. */
export function groupInviteNaddr({ groupId, inviteCode, relay, relayKey }: GroupInvite): string | undefined {
  const address = { kind: GROUP_METADATA_KIND, pubkey: relayKey, identifier: groupId, relays: [relay] };
  const naddr = safeNaddrEncode(address);
  return naddr && inviteCode ? `${naddr}?invite=${encodeURIComponent(inviteCode)}` : naddr;
}
