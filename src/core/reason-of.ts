// What a caught value says of itself.

/** For logs. */
export const reasonOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

/** For people; `fallback` where the error has no words. */
export const reasonOr = (error: unknown, fallback: string): string =>
  error instanceof Error && error.message ? error.message : fallback;
