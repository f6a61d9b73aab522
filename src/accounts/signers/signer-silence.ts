const NAME = 'SignerSilentError';

/** A signer didn't answer or couldn't be asked. Unlike after a refusal, the next attempt may succeed. */
export class SignerSilentError extends Error {
  override readonly name = NAME;
}

export const isSignerSilent = (error: unknown): boolean => error instanceof Error && error.name === NAME;
