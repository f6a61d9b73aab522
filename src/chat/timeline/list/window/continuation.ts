// Decides when a message is grouped with the one above it.

/** A longer pause starts a new group. */
const GROUP_GAP_SECS = 900;

interface Written {
  readonly pubkey: string;
  /** Unix seconds. */
  readonly time: number;
}

/** Whether the message continues its author's previous one, so that it needs no name. */
export function isContinuation(previous: Written | undefined, current: Written): boolean {
  if (previous?.pubkey !== current.pubkey) return false;
  const gapSecs = current.time - previous.time;
  return gapSecs >= 0 && gapSecs < GROUP_GAP_SECS && isSameLocalDay(previous.time, current.time);
}

/** Both times are in Unix seconds. */
export function isSameLocalDay(a: number, b: number): boolean {
  const first = new Date(a * 1000);
  const second = new Date(b * 1000);
  return (
    first.getDate() === second.getDate() &&
    first.getMonth() === second.getMonth() &&
    first.getFullYear() === second.getFullYear()
  );
}
