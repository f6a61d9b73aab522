const MAX_LENGTH = 40;

/** The pronouns that a profile names. They stand beside a name, so they are kept short. */
export function readPronouns(metadata: { readonly pronouns?: unknown } | undefined): string | undefined {
  const pronouns = metadata?.pronouns;
  return typeof pronouns === 'string' ? pronouns.trim().slice(0, MAX_LENGTH) || undefined : undefined;
}
