import { BoundedMap } from '#src/core/bounded-map.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { giveWay } from '#src/core/relay/in-slices.ts';
import { askWithin, readInPages } from '#src/core/relay/read-in-pages.ts';
import { lendStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { APP_DATA_KIND, STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { Community, StreamKey } from '#src/community/protocol/types.ts';
import { newestRecords, type PulseRecordEntry } from './merge-records.ts';
import { HOUR_LIFETIME_SECS, parsePulseRecord, pulseReadKeys, type PulseRecordType } from './pulse-record.ts';

const PAGE = 500;
const MAX_CONTENT = 40_000;

/** Opened records by the wrap's id, as every period in the statistics reads the same ones again. */
const opened = new BoundedMap<string, PulseRecordEntry | undefined>(20_000);

export interface RecordSource {
  readonly community: Community;
  readonly pool: Pick<RelayPool, 'relay'>;
  readonly store: Promise<EventStore>;
}

export interface RecordSpan {
  /** The publishing time of the records, in Unix seconds. */
  readonly since: number;
  readonly until: number;
  readonly signal?: AbortSignal;
}

export interface ReadRecords {
  readonly records: readonly PulseRecordEntry[];
  /** The number of relays that couldn't be read completely. */
  readonly failures: number;
}

/** The records that this device has stored. */
export async function readStoredPulseRecords(
  { community, store }: Pick<RecordSource, 'community' | 'store'>,
  type: PulseRecordType,
  { signal, ...span }: RecordSpan,
): Promise<readonly PulseRecordEntry[]> {
  const keys = pulseReadKeys(community, type);
  const filter = { kinds: [STREAM_WRAP_KIND], authors: keys.map(({ pk }) => pk), ...span };
  const wraps = await store.then((kept) => kept.query([filter], signal && { signal })).catch(() => []);
  const entries: PulseRecordEntry[] = [];
  for (const wrap of wraps) {
    const entry = await openOnce(community, keys, wrap);
    if (entry?.record.type === type) entries.push(entry);
  }
  return entries;
}

/** Fetches records from the relays, stores them, and includes those stored before. */
export async function readPulseRecords(
  source: RecordSource,
  type: PulseRecordType,
  span: RecordSpan,
): Promise<ReadRecords> {
  const { community, pool, store } = source;
  const keys = pulseReadKeys(community, type);
  const release = lendStreamAuthKeys(keys, community.relays);
  const records = new Set(await readStoredPulseRecords(source, type, span));
  const fresh = new Map<PulseRecordEntry, NostrEvent>();
  const { signal, ...range } = span;
  const filter = { kinds: [STREAM_WRAP_KIND], authors: keys.map(({ pk }) => pk), ...range, limit: PAGE };
  const onPage = async (wraps: readonly NostrEvent[]) => {
    for (const wrap of wraps) {
      const entry = await openOnce(community, keys, wrap);
      if (entry?.record.type !== type || records.has(entry)) continue;
      records.add(entry);
      fresh.set(entry, wrap);
    }
  };
  const outcomes = await Promise.allSettled(
    community.relays.map((relay) => readInPages(askWithin(pool.relay(relay), signal), { filter, onPage })),
  ).finally(release);
  signal?.throwIfAborted();
  const newest = [...newestRecords([...records])];
  void keep(
    store,
    keys,
    type,
    newest.flatMap((entry) => fresh.get(entry) ?? []),
  );
  return { records: newest, failures: outcomes.filter(({ status }) => status === 'rejected').length };
}

async function openOnce(
  community: Community,
  keys: readonly StreamKey[],
  wrap: Rumor,
): Promise<PulseRecordEntry | undefined> {
  registerExitReset('pulse-records', () => opened.clear());
  if (!opened.has(wrap.id)) await giveWay();
  // Several relays send the same wraps at the same time.
  return opened.recall(wrap.id, () => openRecord(community, keys, wrap));
}

function openRecord({ idHex }: Community, keys: readonly StreamKey[], wrap: Rumor): PulseRecordEntry | undefined {
  const key = keys.find(({ pk }) => pk === wrap.pubkey);
  if (!key || wrap.content.length > MAX_CONTENT) return undefined;
  try {
    const { author, content, kind } = openStreamRumor(wrap, key);
    const record = kind === APP_DATA_KIND ? parsePulseRecord(content, idHex, nowSeconds()) : undefined;
    return record && { author, record };
  } catch {
    // Not a valid record.
    return undefined;
  }
}

/** If storing fails, the relays are asked again. */
async function keep(
  store: Promise<EventStore>,
  keys: readonly StreamKey[],
  type: PulseRecordType,
  wraps: readonly NostrEvent[],
): Promise<void> {
  try {
    const kept = await store;
    await Promise.all(wraps.map((wrap) => kept.event(wrap)));
    const authors = keys.map(({ pk }) => pk);
    const until = nowSeconds() - HOUR_LIFETIME_SECS;
    if (type === 'hour') await kept.remove([{ kinds: [STREAM_WRAP_KIND], authors, until }]);
  } catch {
    // The device's storage may be full.
  }
}
