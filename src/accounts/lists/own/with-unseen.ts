/**
 * Merges the user's choice with a list that other devices write too. `shown` is the list as the user saw it: other
 * published entries stay, because the user hasn't decided to remove them.
 */
export const withUnseen = <Url extends string>(
  chosen: readonly Url[],
  shown: readonly string[] | undefined,
  published: readonly Url[],
): readonly Url[] =>
  shown ? [...chosen, ...published.filter((url) => !chosen.includes(url) && !shown.includes(url))] : chosen;
