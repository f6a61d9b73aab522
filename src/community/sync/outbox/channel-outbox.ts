// What has been written in channels and not reached a relay for certain. It shows at once in all tabs, outlives the page,
// and can be sent again. Sending itself is done elsewhere.
import { deviceMs } from '#src/core/clock.ts';
import type { ChannelId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { CHANNEL_OUTBOX_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { Deliveries } from '#src/core/publish/deliveries.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { isOnline } from '#src/shell/routes/online.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { outboxEntryToRow } from './outbox-rows.ts';
import type { ChannelOutboxEntry, SendState } from './types.ts';

/** Most messages are signed sooner. Only after that do they show as pending. */
const GRACE_MS = 300;
const MAX_SETTLED_EARLY = 20_000;

const entries = new KvPrefixMap<ChannelOutboxEntry>({ prefix: CHANNEL_OUTBOX_PREFIX });
export const channelDeliveries = new Deliveries({ graceMs: GRACE_MS, stored: (id) => entries.latest(id) });
/** Seen on a relay before the stored entries were read. */
const settledEarly = new Set<EventId>();
let loading: Promise<void> | undefined;

/** What the views got last, by viewer and channel: the same object while nothing in it changes. */
const knownStates = new Map<string, ReadonlyMap<EventId, SendState>>();
const knownRows = new Map<string, readonly OpenedRumorRow[]>();

/** Adds an entry or replaces it. It is stored before it is signed: the page may close at any moment. */
export function putOutboxEntry(entry: Omit<ChannelOutboxEntry, 'updatedAt'>, isInFlight = true): void {
  const { rumorId } = entry;
  void outboxReady();
  if (isInFlight) channelDeliveries.begin(rumorId);
  else channelDeliveries.end(rumorId);
  entries.set(rumorId, { ...entry, updatedAt: deviceMs() });
}

/** Changes an entry; does nothing when there is none, also if another tab has just discarded it. */
export function patchOutboxEntry(rumorId: EventId, patch: Partial<ChannelOutboxEntry>): void {
  if (!entries.get(rumorId)) return;
  const updatedAt = deviceMs();
  void entries.update(rumorId, (entry) => entry && { ...entry, ...patch, updatedAt });
}

export const getOutboxEntry = (rumorId: EventId): ChannelOutboxEntry | undefined => entries.get(rumorId);

/** Oldest first. */
export const outboxEntriesOf = (viewer: Pubkey): ChannelOutboxEntry[] =>
  (entries.ids() as EventId[])
    .flatMap((rumorId) => entries.get(rumorId) ?? [])
    .filter((entry) => entry.viewer === viewer)
    .toSorted((a, b) => a.ms - b.ms);

/** Those that this page has sent, or gone on with. */
export const entriesAwaitingReadBack = (): ChannelOutboxEntry[] =>
  (entries.ids() as EventId[])
    .flatMap((rumorId) => entries.get(rumorId) ?? [])
    .filter(({ rumorId, verifyAt, wrap }) => verifyAt !== undefined && wrap && channelDeliveries.isHere(rumorId));

export function failOutboxEntry(rumorId: EventId): void {
  if (getOutboxEntry(rumorId)?.state !== 'failed') patchOutboxEntry(rumorId, { state: 'failed' });
  channelDeliveries.end(rumorId);
}

/** For rumors that came from a relay. What awaits its read-back stays: one relay that holds it is not enough. */
export function settleOutboxEntries(rumorIds: Iterable<EventId>): void {
  for (const rumorId of rumorIds) {
    if (!entries.warmed && settledEarly.size < MAX_SETTLED_EARLY) settledEarly.add(rumorId);
    const entry = entries.get(rumorId);
    if (entry && entry.verifyAt === undefined) removeOutboxEntry(rumorId);
  }
}

export function removeOutboxEntry(rumorId: EventId): void {
  if (entries.get(rumorId)) entries.delete(rumorId);
  channelDeliveries.end(rumorId);
}

/** As the device has it now: another tab may just have sent or discarded it. */
export const latestOutboxEntry = (rumorId: EventId): Promise<ChannelOutboxEntry | undefined> => entries.latest(rumorId);

/** Nothing while all goes well. */
export function outboxDisplayState({ rumorId, state, wrap }: ChannelOutboxEntry): SendState | undefined {
  // What is signed leaves by itself as soon as there is a network.
  if (state === 'failed') return wrap && !isOnline() ? 'pending' : 'failed';
  if (state !== 'signing') return undefined;
  // The page that was signing it has closed.
  if (!channelDeliveries.has(rumorId)) return 'failed';
  return channelDeliveries.isSlow(rumorId) ? 'pending' : undefined;
}

/** The messages of a channel that are not simply sent. The same map while nothing in it changes. */
export function pendingSendStates(viewer: Pubkey, channelIdHex: ChannelId): ReadonlyMap<EventId, SendState> {
  const states = new Map<EventId, SendState>();
  for (const entry of outboxEntriesOf(viewer)) {
    const state = entry.channelIdHex === channelIdHex ? outboxDisplayState(entry) : undefined;
    if (state) states.set(entry.rumorId, state);
  }
  const key = `${viewer}:${channelIdHex}`;
  const known = knownStates.get(key);
  if (known?.size === states.size && [...states].every(([id, state]) => known.get(id) === state)) return known;
  knownStates.set(key, states);
  return states;
}

/**
 * The messages of a channel that the store may not have: they are not signed, or the page was closed right after. The same
 * list while they are the same.
 */
export function unsentOutboxRows(viewer: Pubkey, channelIdHex: ChannelId): readonly OpenedRumorRow[] {
  const unsent = outboxEntriesOf(viewer).filter((entry) => entry.channelIdHex === channelIdHex);
  const key = `${viewer}:${channelIdHex}`;
  const known = knownRows.get(key);
  if (known?.length === unsent.length && unsent.every(({ rumorId }, index) => known[index]?.rumorId === rumorId)) {
    return known;
  }
  const rows = unsent.map(outboxEntryToRow);
  knownRows.set(key, rows);
  return rows;
}

/** Hears when something is written, changed or gone, in whichever tab. */
export const onOutboxEntries = (listener: () => void): Release => entries.subscribe(listener);

/** The same, and what becomes of it on its way. Also has the stored entries read. */
export function subscribeOutbox(listener: () => void): Release {
  void outboxReady();
  const releases = [entries.subscribe(listener), channelDeliveries.subscribe(listener)];
  return () => {
    for (const release of releases) release();
  };
}

/** Resolves when the stored entries are there, or can't be read. */
export const outboxReady = (): Promise<void> => (loading ??= load());

export function resetOutbox(): void {
  channelDeliveries.reset();
  for (const memory of [settledEarly, knownStates, knownRows]) memory.clear();
  loading = undefined;
}

async function load(): Promise<void> {
  registerExitReset('channel outbox', resetOutbox);
  await entries.ready();
  if (!entries.warmed) {
    loading = undefined;
    return;
  }
  const settled = [...settledEarly];
  settledEarly.clear();
  settleOutboxEntries(settled);
}
