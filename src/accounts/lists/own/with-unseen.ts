/**
 * Merges the user's choice with a list that other devices write too. `shown` is the list as the user saw it. Entries that
 * are missing there were published since, and stay. Shown entries that aren't published any more were removed elsewhere.
 */
export function withUnseen<Url extends string>(
  chosen: readonly Url[],
  shown: readonly string[] | undefined,
  published: readonly Url[],
): readonly Url[] {
  if (!shown || published.length === 0) return chosen;
  return [
    ...chosen.filter((url) => published.includes(url) || !shown.includes(url)),
    ...published.filter((url) => !chosen.includes(url) && !shown.includes(url)),
  ];
}
