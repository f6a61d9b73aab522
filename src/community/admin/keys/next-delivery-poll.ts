const FIRST_MS = 1_000;
const LATEST_MS = 60_000;

interface DeliveryQuery {
  readonly state: { readonly dataUpdateCount: number; readonly errorUpdateCount: number };
}

/**
 * How long to wait before checking again for a key from other members. They send it some time after the account was
 * admitted, from devices that may be offline.
 */
export const nextDeliveryPollMs = ({ state: { dataUpdateCount, errorUpdateCount } }: DeliveryQuery): number =>
  Math.min(LATEST_MS, FIRST_MS * 2 ** (dataUpdateCount + errorUpdateCount));
