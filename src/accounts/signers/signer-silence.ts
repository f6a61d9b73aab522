const NAME = 'SignerSilentError';

/** A signer has not answered, or could not be reached. It may do so the next time, unlike one that refuses. */
export class SignerSilentError extends Error {
  override readonly name = NAME;
}

export const isSignerSilent = (error: unknown): boolean => error instanceof Error && error.name === NAME;
