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

/** By the wrap's id. The same records are read again with every other period that somebody looks at. */
const opened = new BoundedMap<string, PulseRecordEntry | undefined>(20_000);

export interface RecordSource {
  readonly community: Community;
  readonly pool: Pick<RelayPool, 'relay'>;
  readonly store: Promise<EventStore>;
}

export interface RecordSpan {
  /** When the records were published, in unix seconds. */
  readonly since: number;
  readonly until: number;
  readonly signal?: AbortSignal;
}

export interface ReadRecords {
  readonly records: readonly PulseRecordEntry[];
  /** Relays that could not be read to the end. */
  readonly failures: number;
}

/** What this device has of them. */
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

/** Also what the relays have, which the device keeps. */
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
  // Several relays send the same at the same time.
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
    // Whatever it is, it is no record.
    return undefined;
  }
}

/** Without them the relays are asked again. */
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
    // The device may be full.
  }
}
