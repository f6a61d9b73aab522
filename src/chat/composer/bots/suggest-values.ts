import { distinctName } from '#src/core/profiles/distinct-name.ts';
import { visibleName } from '#src/core/profiles/visible-name.ts';
import type { BotCommandArg, BotArgType } from './command-list.ts';

/** Suggested values for a field. */
export interface Suggestion {
  readonly value: string;
  readonly label: string;
  readonly isPerson?: boolean;
  /** Leaves out the argument. */
  readonly isSkip?: boolean;
}

export interface RoomPeople {
  readonly members: readonly string[];
  readonly names: ReadonlyMap<string, string>;
  /** Most recent authors first. */
  readonly recentAuthors: readonly string[];
}

const MAX_MEMBER_SUGGESTIONS = 6;

export const hasSuggestions = (type: BotArgType): boolean => type === 'choice' || type === 'bool' || type === 'user';

export function botDisplayLabel(pubkey: string, names: ReadonlyMap<string, string>): string {
  const name = visibleName(names.get(pubkey) ?? '');
  return name ? distinctName(pubkey, name) : `${pubkey.slice(0, 8)}…`;
}

export function suggestValues(
  { choices, required, type }: BotCommandArg,
  typed: string,
  people: RoomPeople,
  skipLabel: string,
): readonly Suggestion[] {
  if (type === 'user') return suggestMembers(typed.toLowerCase(), people);
  if (!hasSuggestions(type)) return [];
  const values = (type === 'bool' ? ['true', 'false'] : choices).map((value) => ({ value, label: value }));
  return required ? values : [{ value: '', label: skipLabel, isSkip: true }, ...values];
}

function suggestMembers(query: string, { members, names, recentAuthors }: RoomPeople): readonly Suggestion[] {
  const places = new Map(recentAuthors.map((pubkey, index) => [pubkey, index]));
  const placeOf = (pubkey: string) => places.get(pubkey) ?? places.size;
  return members
    .filter((pubkey) => pubkey.includes(query) || botDisplayLabel(pubkey, names).toLowerCase().includes(query))
    .toSorted((one, other) => placeOf(one) - placeOf(other))
    .slice(0, MAX_MEMBER_SUGGESTIONS)
    .map((value) => ({ value, label: botDisplayLabel(value, names), isPerson: true }));
}
