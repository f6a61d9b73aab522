const MAX_LENGTH = 40;

/** The pronouns in a profile, shortened because they are shown beside the name. */
export function readPronouns(metadata: { readonly pronouns?: unknown } | undefined): string | undefined {
  const pronouns = metadata?.pronouns;
  return typeof pronouns === 'string' ? pronouns.trim().slice(0, MAX_LENGTH) || undefined : undefined;
}
