import { fnv1a32 } from '#src/core/fnv1a.ts';

/**
 * Stands for many people in a key of the query cache. The cache compares whole keys whenever somebody draws, such as with
 * each typed letter, and a community can have thousands of members.
 */
export const crowdOf = (pubkeys: readonly string[]): string => `${pubkeys.length}:${fnv1a32(pubkeys.join())}`;
