import { skipToken, useQuery } from '@tanstack/react-query';
import { getBuildList, RELEASE_APP_ID, RELEASE_AUTHORS } from '#src/core/config/build-config.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { CONFIGURED_RELAYS } from '#src/core/config/relays.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { queryRelaySet } from '#src/core/relay/relay-set-query.ts';
import {
  newestPerVersion,
  parseAppRelease,
  parseReleaseAsset,
  RELEASE_FILE_KIND,
  RELEASE_KIND,
  type AppRelease,
} from './app-releases.ts';

const EXTRA_RELAYS = getBuildList('RELEASE_RELAYS');
/** With an empty setting, this deployment offers no apps. */
export const HAS_RELEASES = EXTRA_RELAYS.length > 0;
const RELEASE_RELAYS = HAS_RELEASES ? normalizeRelayList([...CONFIGURED_RELAYS, ...EXTRA_RELAYS]) : [];
const RELAYS_KEY = RELEASE_RELAYS.join();
const RELAY_TIMEOUT_MS = 10_000;
/** How long to wait for the other relays after the first answer, so that a silent one doesn't delay the result. */
const GRACE_MS = 3_000;
const STALE_MS = 300_000;
const MAX_RELEASES = 200;

/** All announced versions, newest first. */
export function useAppReleases() {
  const { nostr } = useNostr();
  const filter = { kinds: [RELEASE_KIND], authors: RELEASE_AUTHORS, '#i': [RELEASE_APP_ID], limit: MAX_RELEASES };
  return useQuery({
    queryKey: ['releases', RELEASE_APP_ID, RELAYS_KEY],
    queryFn:
      RELEASE_RELAYS.length > 0 && RELEASE_AUTHORS.length > 0
        ? async ({ signal }) => {
            const releases = (await askRelays(nostr, filter, signal)).flatMap((event) => parseAppRelease(event) ?? []);
            return newestPerVersion(releases.filter(({ appId }) => appId === RELEASE_APP_ID));
          }
        : skipToken,
    staleTime: STALE_MS,
    retry: 2,
  });
}

/** The files of a release, in the order in which it lists them. */
export function useReleaseArtifacts(release: AppRelease | undefined) {
  const { nostr } = useNostr();
  return useQuery({
    queryKey: ['release-artifacts', release?.id, RELAYS_KEY],
    queryFn:
      release && RELEASE_RELAYS.length > 0
        ? async ({ signal }) => {
            const { assetIds, pubkey } = release;
            const filter = { kinds: [RELEASE_FILE_KIND], authors: [pubkey], ids: assetIds };
            const events = await askRelays(nostr, filter, signal);
            const own = new Map(events.map((event) => [event.id, event.pubkey === pubkey ? event : undefined]));
            return assetIds.flatMap((id) => {
              const event = own.get(id);
              return (event && parseReleaseAsset(event)) ?? [];
            });
          }
        : skipToken,
    staleTime: Infinity,
    retry: 2,
  });
}

/** Returns verified events. Rejects if no relay answered. */
async function askRelays(nostr: RelayPool, filter: NostrFilter, signal: AbortSignal): Promise<readonly NostrEvent[]> {
  const inTime = AbortSignal.any([signal, AbortSignal.timeout(RELAY_TIMEOUT_MS)]);
  const { answered, events } = await queryRelaySet(nostr, RELEASE_RELAYS, [filter], inTime, { graceMs: GRACE_MS });
  if (answered.length === 0) throw new Error('No relay has told of releases.');
  return events;
}
