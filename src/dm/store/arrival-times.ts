// A message's date can differ from its arrival, because a clock is wrong or the author's device was offline. For
// messages seen arriving, both times are stored, so that they stay where the user first saw them.
import { BoundedMap } from '#src/core/bounded-map.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { dmArrivalPrefix } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { joinPeerKey } from '../conversation-key.ts';
import { editedAtOf } from '../protocol/changed-messages.ts';
import { isMessageKind } from '../protocol/kinds.ts';
import { arrivalTimeOf } from '../protocol/rumor.ts';
import type { Dm17RumorRow } from '../types.ts';
import { dm17Store } from './dm-store.ts';

/** As stored on the device. */
interface Arrival {
  /** When the message arrived, in unix seconds. */
  readonly at: number;
  /** The author's date. */
  readonly sent: number;
  readonly conv: string;
  /** Whether someone else wrote it. */
  readonly in: boolean;
}

/** By account. */
const arrivals = new BoundedMap<Pubkey, KvPrefixMap<Arrival>>(4);

const mapOf = (pubkey: Pubkey): KvPrefixMap<Arrival> =>
  arrivals.recall(pubkey, () => new KvPrefixMap<Arrival>({ prefix: dmArrivalPrefix(pubkey) }));

/** `at` is the time by which the message is ordered. */
export async function loadArrivalTimes(pubkey: Pubkey): Promise<ReadonlyMap<EventId, Arrival>> {
  const known = mapOf(pubkey);
  await known.ready();
  return new Map(
    (known.ids() as EventId[]).flatMap((id) => {
      const arrival = known.get(id);
      if (!isArrival(arrival)) return [];
      return [[id, { ...arrival, at: arrivalTimeOf({ arrivedAt: arrival.at, createdAt: arrival.sent }) }] as const];
    }),
  );
}

/** Call it when something outside of this module has written arrival times. They are read again when next needed. */
export function clearArrivalTimeCache(): void {
  for (const known of arrivals.values()) known.reset();
}

/**
 * Adds the arrival times from `arrivalOf`. Messages that are already stored keep their position, however often they
 * arrive.
 */
export async function withArrivalTimes(
  pubkey: Pubkey,
  rows: readonly Dm17RumorRow[],
  arrivalOf: (row: Dm17RumorRow) => number | undefined,
): Promise<Dm17RumorRow[]> {
  const known = await attachStoredArrivalTimes(pubkey, rows);
  const dated = known.map((row) => attachArrivalTime(row, arrivalOf(row)));
  const ids = dated.flatMap((row, at) => (row === known[at] ? [] : row.rumorId));
  if (ids.length === 0) return dated;
  const stored = await dm17Store(pubkey)
    .query([{ ids }])
    .catch(() => []); // If the store can't be read, none of these messages is displayed anyway.
  const isStored = new Set<string>(stored.map(({ id }) => id));
  return dated.map((row, at) => (isStored.has(row.rumorId) ? known[at]! : row));
}

/** `at` is when the row arrived. An edit keeps the position of the original, unless that is in the future. */
function attachArrivalTime(row: Dm17RumorRow, at: number | undefined): Dm17RumorRow {
  if (at === undefined || row.arrivedAt !== undefined || !isMessageKind(row.kind)) return row;
  if (editedAtOf(row) !== undefined && row.createdAt <= at) return row;
  const arrived = { ...row, arrivedAt: at };
  return arrivalTimeOf(arrived) === row.createdAt ? row : arrived;
}

export async function attachStoredArrivalTimes(pubkey: Pubkey, rows: readonly Dm17RumorRow[]): Promise<Dm17RumorRow[]> {
  const known = mapOf(pubkey);
  await known.ready();
  return rows.map((row) => attachArrivalTime(row, known.get(row.rumorId)?.at));
}

/** Messages that arrive again keep their first arrival time. */
export async function persistArrivalTimes(pubkey: Pubkey, rows: readonly Dm17RumorRow[]): Promise<void> {
  const late = rows.filter(({ arrivedAt }) => arrivedAt !== undefined);
  if (late.length === 0) return;
  const known = mapOf(pubkey);
  await known.ready();
  for (const { arrivedAt, author, createdAt, peers, rumorId } of late) {
    if (arrivedAt === undefined || known.get(rumorId)) continue;
    known.set(rumorId, { at: arrivedAt, sent: createdAt, conv: joinPeerKey(peers), in: author !== pubkey });
  }
}

const isArrival = (value: Partial<Arrival> | undefined): value is Arrival =>
  Number.isFinite(value?.at) && Number.isFinite(value?.sent) && typeof value?.conv === 'string';
