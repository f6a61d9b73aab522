interface KnownEntries<Url extends string> {
  /** The list as the user saw it, including entries that couldn't be published. */
  readonly shown: readonly string[] | undefined;
  /** The list that this device has read last. */
  readonly read: readonly string[] | undefined;
  /** The newest edition. */
  readonly published: readonly Url[];
}

/**
 * Merges the user's choice with a list that other devices write too. Entries that the user hasn't seen were added
 * elsewhere, and stay. Entries that this device has read but that aren't published any more were removed elsewhere.
 */
export function withUnseen<Url extends string>(
  chosen: readonly Url[],
  { published, read = [], shown }: KnownEntries<Url>,
): readonly Url[] {
  if (!shown || published.length === 0) return chosen;
  return [
    ...chosen.filter((url) => published.includes(url) || !read.includes(url)),
    ...published.filter((url) => !chosen.includes(url) && !shown.includes(url)),
  ];
}
