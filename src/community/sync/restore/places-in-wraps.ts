import { BoundedMap } from '#src/core/bounded-map.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import type { OpenedRumorRow, StreamKey } from '#src/community/protocol/types.ts';
import { openWraps } from '../control/planes/open-wraps.ts';
import { placeOf } from './types.ts';

/** By wrap id. Each check finds mostly the same wraps, and decrypting them is expensive. */
const known = new BoundedMap<string, string>(10_000);

/**
 * Identifies the rumors in these wraps by `placeOf`. Skips junk. `onOpened` receives rumors that weren't opened before.
 */
export async function placesInWraps(
  wraps: readonly NostrEvent[],
  streams: readonly StreamKey[],
  onOpened?: (rows: readonly OpenedRumorRow[]) => unknown,
): Promise<string[]> {
  registerExitReset('restoring', () => known.clear());
  const unknown = wraps.filter(({ id }) => !known.has(id));
  const rows = unknown.length > 0 ? await openWraps(unknown, streams) : [];
  await onOpened?.(rows);
  const places = new Map(rows.map(({ rumorId, streamPk, wrapId }) => [wrapId as string, placeOf(streamPk, rumorId)]));
  for (const [wrapId, place] of places) known.set(wrapId, place);
  return wraps.flatMap(({ id }) => places.get(id) ?? known.get(id) ?? []);
}
