// The pins of a group. Events are pinned by their id or address.
import type { Rumor } from '#src/core/contracts/events.ts';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { GROUP_PINS_KIND, PIN_IN_GROUP_KIND } from './group-kinds.ts';

const ADDRESS = /^\d+:[0-9a-f]{64}:/;

/** Without duplicates, in the order of the tags. */
export function parseGroupPinRefs({ kind, tags }: Pick<Rumor, 'kind' | 'tags'>): string[] {
  if (kind !== GROUP_PINS_KIND && kind !== PIN_IN_GROUP_KIND) return [];
  return [...new Set(tags.flatMap(([name, ref = '']) => (name !== undefined && name === tagOf(ref) ? [ref] : [])))];
}

/** The tags of a request to pin exactly these events. */
export const buildGroupPinTags = (groupId: string, refs: readonly string[]): string[][] => [
  ['h', groupId],
  ...[...new Set(refs)].flatMap((ref) => {
    const name = tagOf(ref);
    return name ? [[name, ref]] : [];
  }),
];

const tagOf = (ref: string): 'e' | 'a' | undefined => (isHex64(ref) ? 'e' : ADDRESS.test(ref) ? 'a' : undefined);
