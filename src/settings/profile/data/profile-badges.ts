// The badges on a user's profile (NIP-58). A badge is only shown if its issuer has awarded it.
import { queryOptions, useQuery } from '@tanstack/react-query';
import type { Rumor } from '#src/core/contracts/events.ts';
import { sanitizeUrl } from '#src/core/urls/sanitize-url.ts';
import { useEventSource } from './follow-numbers.ts';
import { readDeviceFirst, type EventSource } from './read-newest.ts';

const profileBadgesKey = (pubkey = '') => ['profile-badges', pubkey] as const;

const BADGE_AWARD_KIND = 8;
const PROFILE_BADGES_KIND = 30_008;
const BADGE_DEFINITION_KIND = 30_009;
const STALE_MS = 600_000;
const KEPT_MS = 1_800_000;

export interface ProfileBadge {
  /** The address of its definition. */
  readonly addr: string;
  readonly name: string;
  readonly description?: string | undefined;
  readonly image?: string | undefined;
  readonly thumb?: string | undefined;
}

interface WornBadge {
  readonly addr: string;
  readonly issuer: string;
  readonly identifier: string;
  readonly awardId: string;
}

export const profileBadgesOptions = (source: EventSource, pubkey: string | undefined) =>
  queryOptions({
    queryKey: profileBadgesKey(pubkey),
    queryFn: ({ signal }) => readBadges(source, pubkey ?? '', signal),
    enabled: Boolean(pubkey),
    staleTime: STALE_MS,
    gcTime: KEPT_MS,
    refetchOnWindowFocus: false,
    retry: 1,
  });

export const useProfileBadges = (pubkey: string | undefined) =>
  useQuery(profileBadgesOptions(useEventSource(), pubkey));

async function readBadges(source: EventSource, pubkey: string, signal: AbortSignal): Promise<readonly ProfileBadge[]> {
  const filter = { kinds: [PROFILE_BADGES_KIND], authors: [pubkey], '#d': ['profile_badges'] };
  const worn = wornBadges((await readDeviceFirst(source, filter, signal))?.tags ?? []);
  if (worn.length === 0) return [];
  const unique = (values: readonly string[]) => [...new Set(values)];
  const definitions = {
    kinds: [BADGE_DEFINITION_KIND],
    authors: unique(worn.map(({ issuer }) => issuer)),
    '#d': unique(worn.map(({ identifier }) => identifier)),
  };
  const awards = { kinds: [BADGE_AWARD_KIND], ids: worn.map(({ awardId }) => awardId) };
  const found = await Promise.all([definitions, awards].map((each) => source.nostr.query([each], { signal })));
  return confirmedBadges(worn, found.flat(), pubkey);
}

/** Pairs of a definition's address and an award, in their order. Tags that don't belong to a pair are ignored. */
export function wornBadges(tags: Rumor['tags']): readonly WornBadge[] {
  const worn: WornBadge[] = [];
  let addr: string | undefined;
  for (const [name, value] of tags) {
    if (name === 'a') addr = value;
    if (name !== 'e' || !value || !addr) continue;
    const [, issuer, identifier] = /^30009:([\da-f]{64}):(.*)$/s.exec(addr) ?? [];
    if (issuer && identifier !== undefined) worn.push({ addr, issuer, identifier, awardId: value });
    addr = undefined;
  }
  return worn;
}

export function confirmedBadges(worn: readonly WornBadge[], events: readonly Rumor[], pubkey: string): ProfileBadge[] {
  return worn.flatMap(({ addr, issuer, identifier, awardId }) => {
    const [definition] = events
      .filter((event) => event.kind === BADGE_DEFINITION_KIND && event.pubkey === issuer)
      .filter((event) => tagOf(event, 'd') === identifier)
      .toSorted((a, b) => b.created_at - a.created_at);
    const isGiven = events.some(
      (event) =>
        event.id === awardId &&
        event.kind === BADGE_AWARD_KIND &&
        event.pubkey === issuer &&
        event.tags.some(([name, value]) => name === 'p' && value === pubkey),
    );
    const name = definition && tagOf(definition, 'name');
    if (!name || !isGiven) return [];
    return {
      addr,
      name,
      description: tagOf(definition, 'description'),
      image: sanitizeUrl(tagOf(definition, 'image')),
      thumb: sanitizeUrl(tagOf(definition, 'thumb')),
    };
  });
}

const tagOf = ({ tags }: Pick<Rumor, 'tags'>, wanted: string): string | undefined =>
  tags.find(([name]) => name === wanted)?.[1];
