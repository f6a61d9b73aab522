// What stands pinned in a group: events by their id, and addresses.
import type { Rumor } from '#src/core/contracts/events.ts';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { GROUP_PINS_KIND, PIN_IN_GROUP_KIND } from './group-kinds.ts';

const ADDRESS = /^\d+:[0-9a-f]{64}:/;

/** Each once, in the order in which they were pinned. */
export function parseGroupPinRefs({ kind, tags }: Pick<Rumor, 'kind' | 'tags'>): string[] {
  if (kind !== GROUP_PINS_KIND && kind !== PIN_IN_GROUP_KIND) return [];
  return [...new Set(tags.flatMap(([name, ref = '']) => (name !== undefined && name === tagOf(ref) ? [ref] : [])))];
}

/** What asks the relay to have these pinned, and no others. */
export const buildGroupPinTags = (groupId: string, refs: readonly string[]): string[][] => [
  ['h', groupId],
  ...[...new Set(refs)].flatMap((ref) => {
    const name = tagOf(ref);
    return name ? [[name, ref]] : [];
  }),
];

const tagOf = (ref: string): 'e' | 'a' | undefined => (isHex64(ref) ? 'e' : ADDRESS.test(ref) ? 'a' : undefined);
