// The message of a caught value.

/** For logs. */
export const reasonOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

/** For users. `fallback` is used if the error has no message. */
export const reasonOr = (error: unknown, fallback: string): string =>
  error instanceof Error && error.message ? error.message : fallback;
