/**
 * What somebody has chosen of a list that other devices write too. `shown` is the list as they saw it: what the published
 * one holds besides stays, since nobody has decided to remove it.
 */
export const withUnseen = <Url extends string>(
  chosen: readonly Url[],
  shown: readonly string[] | undefined,
  published: readonly Url[],
): readonly Url[] =>
  shown ? [...chosen, ...published.filter((url) => !chosen.includes(url) && !shown.includes(url))] : chosen;
