import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { every } from '#src/core/clock.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { patientPool } from '#src/core/relay/patient-relay.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { deriveDissolvedStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { Community, PlainRumor } from '#src/community/protocol/types.ts';
import { ingestPlaneRumors } from '../store/store-rumors.ts';
import { readDissolvedAt } from './dissolution.ts';
import { markCommunityDissolved } from './dissolve-community.ts';
import { findDissolveMarker } from './find-dissolve-marker.ts';

const ASK_MS = 300_000;

/** Regularly queries relays for whether the community has been dissolved, and updates all screens. */
export function useAskDissolved(community: Community | undefined): void {
  const { nostr } = useNostr();
  const queryClient = useQueryClient();
  useEffect(() => {
    if (!community) return undefined;
    const ask = async () => {
      if ((await readDissolvedAt(community.idHex)) !== undefined) return;
      const marker = await askRelays(nostr, community);
      if (marker) await markCommunityDissolved(queryClient, community.idHex, marker.ms);
    };
    const askQuietly = () => void ask().catch(() => {}); // The next check may succeed.
    askQuietly();
    return every(ASK_MS, askQuietly);
  }, [nostr, queryClient, community]);
}

async function askRelays(pool: Pick<RelayPool, 'relay'>, community: Community): Promise<PlainRumor | undefined> {
  const { id, idHex, owner, relays, rootEpoch } = community;
  registerStreamAuthKeys([deriveDissolvedStreamKey(id)], relays);
  const probes = relays.map((relay) =>
    findDissolveMarker(patientPool(pool), relay, idHex, owner).catch(() => undefined),
  );
  const marker = (await Promise.all(probes)).find((found) => found !== undefined);
  // Only the marker is stored, because anyone can write to this address.
  if (marker) await ingestPlaneRumors(idHex, [marker], 'control', { refounded: rootEpoch > 0n });
  return marker;
}
