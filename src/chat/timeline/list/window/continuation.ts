// When a message belongs to the one above it.

/** Longer pauses begin a new group. */
const GROUP_GAP_SECS = 900;

interface Written {
  readonly pubkey: string;
  /** Unix seconds. */
  readonly time: number;
}

/** Whether the message goes on where its author has just stopped, so that it needs no name. */
export function isContinuation(previous: Written | undefined, current: Written): boolean {
  if (previous?.pubkey !== current.pubkey) return false;
  const gapSecs = current.time - previous.time;
  return gapSecs >= 0 && gapSecs < GROUP_GAP_SECS && isSameLocalDay(previous.time, current.time);
}

/** Both in unix seconds. */
export function isSameLocalDay(a: number, b: number): boolean {
  const first = new Date(a * 1000);
  const second = new Date(b * 1000);
  return (
    first.getDate() === second.getDate() &&
    first.getMonth() === second.getMonth() &&
    first.getFullYear() === second.getFullYear()
  );
}
