/** A readable identifier. "Party Parrot" with a suffix of four characters becomes "party-parrot-x7k2". */
export function slugWithSuffix(name: string, fallback: string, suffixChars: number): string {
  const slug =
    name
      .toLowerCase()
      .replaceAll(/[^a-z0-9]+/g, '-')
      .replaceAll(/^-|-$/g, '') || fallback;
  const suffix = Math.random()
    .toString(36)
    .slice(2, 2 + suffixChars)
    .padEnd(suffixChars, '0');
  return `${slug}-${suffix}`;
}
