import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';

/** Encrypted ones come from other programs, which may have put anything into theirs. */
export type ListTag = readonly unknown[];

/** The texts that stand second in the tags of this name. */
export const valuesOf = (tags: readonly ListTag[], wanted: string): string[] =>
  tags.flatMap(([name, value]) => (name === wanted && typeof value === 'string' && value ? [value] : []));

/** The relays that "relay" tags name. */
export const relayTagUrls = (tags: readonly ListTag[]): RelayUrl[] => normalizeRelayList(valuesOf(tags, 'relay'));

/** What the writer of one kind of tag leaves as it is. Each edition gets a "client" tag of its own. */
export const tagsWithout = (event: Pick<Rumor, 'tags'> | undefined, owned: string): string[][] =>
  (event?.tags ?? []).filter(([name]) => name !== owned && name !== 'client');
