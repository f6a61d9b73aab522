import { splitId } from '#src/core/profiles/distinct-name.ts';
import { skeletonOf } from '#src/core/profiles/namesakes.ts';
import { appendTo } from '../../timeline/fold/append-to.ts';

/**
 * Returns the people with the names that are shown for them. Of those with the same name, whoever goes without an id
 * comes first; all others keep their places.
 */
export function distinctFirst<Person extends { readonly pubkey: string }>(
  people: readonly Person[],
  names: readonly string[],
): (readonly [Person, string])[] {
  const named = people.map((person, index) => [person, names[index] ?? ''] as const);
  const namesakes = new Map<string, (readonly [Person, string])[]>();
  for (const each of named) appendTo(namesakes, skeletonOf(each[1]), each);
  const hasId = ([{ pubkey }, name]: readonly [Person, string]) => splitId(pubkey, name)[1] !== undefined;
  for (const group of namesakes.values()) group.sort((a, b) => Number(hasId(a)) - Number(hasId(b)));
  return named.map((each) => namesakes.get(skeletonOf(each[1]))?.shift() ?? each);
}
