const FIRST_MS = 1_000;
const LATEST_MS = 60_000;

interface Looks {
  readonly state: { readonly dataUpdateCount: number; readonly errorUpdateCount: number };
}

/**
 * When to look again for a key that others hand to this account. They do so some moments after the account was let in, and
 * on a member's device that may be switched off.
 */
export const nextDeliveryLookMs = ({ state: { dataUpdateCount, errorUpdateCount } }: Looks): number =>
  Math.min(LATEST_MS, FIRST_MS * 2 ** (dataUpdateCount + errorUpdateCount));
