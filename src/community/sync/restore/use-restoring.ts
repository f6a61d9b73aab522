import { useEffect, useEffectEvent } from 'react';
import type { Community } from '#src/community/protocol/types.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useLocalSecretKey } from '../store/local/use-local-secret-key.ts';
import { startRestoring } from './start-restoring.ts';

/** Runs while mounted. Restarts with each new root. */
export function useRestoring(community: Community): void {
  const { user } = useCurrentUser();
  const { nostr: pool } = useNostr();
  const localSecret = useLocalSecretKey();
  const me = user?.pubkey;
  const now = useEffectEvent(() => (me ? { pool, me, localSecret, community } : undefined));
  useEffect(() => startRestoring(community.idHex, now), [community.idHex, community.rootEpoch]);
}
