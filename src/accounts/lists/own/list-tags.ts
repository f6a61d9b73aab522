import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';

/** Decrypted tags come from other apps and can contain anything. */
export type ListTag = readonly unknown[];

/** The second fields of all tags with this name, if they are strings. */
export const valuesOf = (tags: readonly ListTag[], wanted: string): string[] =>
  tags.flatMap(([name, value]) => (name === wanted && typeof value === 'string' && value ? [value] : []));

export const relayTagUrls = (tags: readonly ListTag[]): RelayUrl[] => normalizeRelayList(valuesOf(tags, 'relay'));

/**
 * The tags to keep when all tags with one name are replaced. The "client" tag is left out because each edition gets a
 * new one.
 */
export const tagsWithout = (event: Pick<Rumor, 'tags'> | undefined, owned: string): string[][] =>
  (event?.tags ?? []).filter(([name]) => name !== owned && name !== 'client');
