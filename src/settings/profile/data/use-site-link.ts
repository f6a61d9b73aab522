import { useQuery } from '@tanstack/react-query';
import { getBuildService } from '#src/core/config/build-config.ts';
import { SITE_GATEWAY } from '#src/core/config/deployment.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { useEventSource } from './follow-numbers.ts';
import { readRelaysFirst } from './read-newest.ts';

const siteLinkKey = (pubkey = '') => ['nsite', pubkey] as const;

/** A website whose files are on media servers. The event lists them. */
const SITE_KIND = 15_128;
/** The domain of the gateway that serves such websites; empty if this deployment has none. */
const GATEWAY = getBuildService('NSITE_GATEWAY', SITE_GATEWAY);
const STALE_MS = 600_000;
const KEPT_MS = 1_800_000;

/** The website that a user has published with their key; null if there is none. */
export function useNsiteLink(pubkey: string | undefined) {
  const source = useEventSource();
  return useQuery({
    queryKey: siteLinkKey(pubkey),
    queryFn: async ({ signal }) => {
      const npub = safeNpubEncode(pubkey ?? '');
      const site = npub && (await readRelaysFirst(source, { kinds: [SITE_KIND], authors: [pubkey ?? ''] }, signal));
      if (!site || !site.tags.some(([name]) => name === 'path')) return null;
      return { url: `https://${npub}.${GATEWAY}/`, title: site.tags.find(([name]) => name === 'title')?.[1] };
    },
    enabled: Boolean(pubkey && GATEWAY),
    staleTime: STALE_MS,
    gcTime: KEPT_MS,
    refetchOnWindowFocus: false,
    retry: 1,
  });
}
