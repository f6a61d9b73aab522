// The groups of a relay, from their metadata events.
import { serverKey, type GroupRef } from '#src/accounts/lists/groups/group-list.ts';
import type { NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { GROUP_METADATA_KIND } from '#src/core/nostr/kinds.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { currentLocale } from '#src/i18n/translate.ts';
import type { RelayGroup } from '../types.ts';
import { newestBy } from './newest-by.ts';
import { plainName } from './plain-name.ts';

/** The maximal number of a relay's groups that are listed, besides the account's own. */
export const MAX_GROUPS = 500;
/** Far more than this app lets users enter. */
const MAX_ABOUT_CHARS = 2_000;

export function parseGroupMetadata(event: Rumor, relay: RelayUrl): RelayGroup | undefined {
  const { kind, tags } = event;
  const id = groupIdOf(event);
  if (kind !== GROUP_METADATA_KIND || !id) return undefined;
  const read = (name: string) => tagValue(tags, name) || undefined;
  const has = (flag: string) => tags.some(([name]) => name === flag);
  return {
    id,
    relay,
    name: plainName(read('name') ?? '') || plainName(id) || id,
    picture: read('picture'),
    banner: read('banner'),
    about: read('about')?.slice(0, MAX_ABOUT_CHARS),
    isPrivate: has('private'),
    isRestricted: has('restricted'),
    isHidden: has('hidden'),
    isClosed: has('closed'),
    hasLivekit: has('livekit'),
    supportedKinds: tags
      .find(([name]) => name === 'supported_kinds')
      ?.slice(1)
      .map(Number)
      .filter(Number.isInteger),
    event,
  };
}

/** The groups in their newest version, sorted by name. */
export function relayGroupsFromEvents(events: readonly Rumor[], relay: RelayUrl): RelayGroup[] {
  const { compare } = new Intl.Collator(currentLocale());
  return [...newestBy(events, groupIdOf).values()]
    .flatMap((event) => parseGroupMetadata(event, relay) ?? [])
    .sort((a, b) => compare(a.name, b.name));
}

/**
 * Merges stored metadata events with the relay's answer. If the relay returns no groups at all, the stored ones are
 * kept, because the login may have failed. They are also kept if the answer is incomplete (`isWhole` is false).
 */
export function mergeRelayGroups(
  localEvents: readonly Rumor[],
  relayEvents: readonly Rumor[],
  isWhole = true,
): readonly Rumor[] {
  const shown = new Set(relayEvents.map(groupIdOf));
  const isKept = (event: Rumor) => shown.size === 0 || !isWhole || shown.has(groupIdOf(event));
  const newest = newestBy(
    [...relayEvents, ...localEvents.filter(isKept)],
    (event) => `${event.pubkey} ${groupIdOf(event)}`,
  );
  return [...newest.values()];
}

/** Filters for the relay's newest groups and for those with known ids. */
export function groupMetadataFilters(relayKey?: Pubkey, ids: readonly string[] = []): NostrFilter[] {
  const all = { kinds: [GROUP_METADATA_KIND], ...(relayKey && { authors: [relayKey] }) };
  return [...(relayKey ? [{ ...all, limit: MAX_GROUPS }] : []), ...(ids.length > 0 ? [{ ...all, '#d': ids }] : [])];
}

/** The account's groups on this relay. */
export const groupsOnRelay = (list: readonly GroupRef[], relay: string): GroupRef[] =>
  list.filter((ref) => serverKey(ref.relay) === serverKey(relay));

/** The account's groups on this relay that it doesn't list. */
export function unlistedGroupIds(
  list: readonly GroupRef[],
  relay: string,
  groups: readonly Pick<RelayGroup, 'id'>[],
): string[] {
  const shown = new Set(groups.map(({ id }) => id));
  const ids = groupsOnRelay(list, relay).map(({ id }) => id);
  return [...new Set(ids)].filter((id) => !shown.has(id)).sort();
}

/** The id of the group that a metadata event describes. */
export const groupIdOf = ({ tags }: Pick<Rumor, 'tags'>): string | undefined => tagValue(tags, 'd') || undefined;
