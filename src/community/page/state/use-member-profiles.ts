import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { wantProfiles } from '#src/core/profiles/profile-sync.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';

/** In large communities, most members are never displayed. */
const MAX_MEMBERS = 50;

/**
 * Loads names and avatars before the first messages need them. On a new device, they would otherwise appear seconds
 * late.
 */
export function useMemberProfiles(members: readonly Pubkey[]): void {
  const { nostr } = useNostr();
  const queryClient = useQueryClient();
  useEffect(() => wantProfiles(members.slice(0, MAX_MEMBERS), { nostr, queryClient }), [nostr, queryClient, members]);
}
