const RECENT_MS = 30_000;

export interface PersonActivity {
  readonly streaming: boolean;
  readonly handRaised: boolean;
  readonly lastSpokeAt: number | undefined;
}

/** Picks the most active people, in the order of the list, so that nobody changes places. */
export function pickVisiblePeople<Person>(
  people: readonly Person[],
  capacity: number,
  activityOf: (person: Person) => PersonActivity,
  nowMs: number,
): Person[] {
  if (people.length <= capacity) return [...people];
  const ranked = people.map((person, index) => {
    const { streaming, handRaised, lastSpokeAt } = activityOf(person);
    const isRecent = lastSpokeAt !== undefined && nowMs - lastSpokeAt <= RECENT_MS;
    return { person, index, ranks: [Number(streaming), Number(handRaised), isRecent ? lastSpokeAt : 0] };
  });
  const chosen = ranked.toSorted((a, b) => compareRanks(b.ranks, a.ranks)).slice(0, Math.max(0, capacity));
  return chosen.toSorted((a, b) => a.index - b.index).map(({ person }) => person);
}

function compareRanks(a: readonly number[], b: readonly number[]): number {
  const at = a.findIndex((rank, index) => rank !== b[index]);
  return at < 0 ? 0 : (a[at] ?? 0) - (b[at] ?? 0);
}
