// What has been written in channels and not reached a relay for certain. It shows at once, outlives the page, and can be
// sent again. Sending itself is done elsewhere.
import { deviceMs } from '#src/core/clock.ts';
import type { ChannelId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { CHANNEL_OUTBOX_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { Listeners } from '#src/core/store/listeners.ts';
import { isOnline } from '#src/shell/routes/online.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { outboxEntryToRow } from './outbox-rows.ts';
import type { ChannelOutboxEntry, SendState } from './types.ts';

/** Most messages are signed sooner. Only after that do they show as pending. */
const GRACE_MS = 300;
const MAX_SETTLED_EARLY = 20_000;

const entries = new KvPrefixMap<ChannelOutboxEntry>({ prefix: CHANNEL_OUTBOX_PREFIX });
/** Being signed for less than that. */
const graces = new Map<EventId, ReturnType<typeof setTimeout>>();
/** Being signed or sent by this page. */
const inFlight = new Set<EventId>();
/** Seen on a relay before the stored entries were read. */
const settledEarly = new Set<EventId>();
const changes = new Listeners();
let revision = 0;
let loading: Promise<void> | undefined;

/** What the views got last, by viewer and channel: the same object while nothing in it changes. */
const knownStates = new Map<string, ReadonlyMap<EventId, SendState>>();
const knownRows = new Map<string, readonly OpenedRumorRow[]>();

/** Adds an entry or replaces it. It is stored before it is signed: the page may close at any moment. */
export function putOutboxEntry(entry: Omit<ChannelOutboxEntry, 'updatedAt'>, isInFlight = true): void {
  const { rumorId } = entry;
  void outboxReady();
  if (isInFlight) inFlight.add(rumorId);
  else inFlight.delete(rumorId);
  endGrace(rumorId);
  if (entry.state === 'signing' && isInFlight) {
    const endQuietly = () => {
      graces.delete(rumorId);
      changed();
    };
    graces.set(rumorId, setTimeout(endQuietly, GRACE_MS));
  }
  persist({ ...entry, updatedAt: deviceMs() });
}

/** Changes a stored entry; does nothing when there is none. */
export function patchOutboxEntry(rumorId: EventId, patch: Partial<ChannelOutboxEntry>): void {
  const entry = entries.get(rumorId);
  if (entry) persist({ ...entry, ...patch, updatedAt: deviceMs() });
}

export const getOutboxEntry = (rumorId: EventId): ChannelOutboxEntry | undefined => entries.get(rumorId);

/** Oldest first. */
export const outboxEntriesOf = (viewer: Pubkey): ChannelOutboxEntry[] =>
  (entries.ids() as EventId[])
    .flatMap((rumorId) => entries.get(rumorId) ?? [])
    .filter((entry) => entry.viewer === viewer)
    .toSorted((a, b) => a.ms - b.ms);

export const entriesAwaitingReadBack = (): ChannelOutboxEntry[] =>
  (entries.ids() as EventId[])
    .flatMap((rumorId) => entries.get(rumorId) ?? [])
    .filter(({ verifyAt, wrap }) => verifyAt !== undefined && wrap !== undefined);

export function failOutboxEntry(rumorId: EventId): void {
  inFlight.delete(rumorId);
  const entry = getOutboxEntry(rumorId);
  endGrace(rumorId);
  if (entry && entry.state !== 'failed') persist({ ...entry, state: 'failed', updatedAt: deviceMs() });
  else changed();
}

/** For rumors that came from a relay. What awaits its read-back stays: one relay that holds it is not enough. */
export function settleOutboxEntries(rumorIds: Iterable<EventId>): void {
  for (const rumorId of rumorIds) {
    endGrace(rumorId);
    if (!entries.warmed && settledEarly.size < MAX_SETTLED_EARLY) settledEarly.add(rumorId);
    const entry = entries.get(rumorId);
    if (!entry || entry.verifyAt !== undefined) continue;
    inFlight.delete(rumorId);
    entries.delete(rumorId);
    changed();
  }
}

export function removeOutboxEntry(rumorId: EventId): void {
  endGrace(rumorId);
  inFlight.delete(rumorId);
  if (entries.get(rumorId)) entries.delete(rumorId);
  changed();
}

/** Another tab may have sent or discarded it since this one has read the store. */
export async function isStillOwed(rumorId: EventId): Promise<boolean> {
  if (await entries.isStored(rumorId)) return true;
  removeOutboxEntry(rumorId);
  return false;
}

export const isOutboxInFlight = (rumorId: EventId): boolean => inFlight.has(rumorId);

/** Nothing while all goes well. */
export function outboxDisplayState({ rumorId, state, wrap }: ChannelOutboxEntry): SendState | undefined {
  // What is signed leaves by itself as soon as there is a network.
  if (state === 'failed') return wrap && !isOnline() ? 'pending' : 'failed';
  if (state !== 'signing' || graces.has(rumorId)) return undefined;
  // The page that was signing it has closed.
  return inFlight.has(rumorId) ? 'pending' : 'failed';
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

/** Also has the stored entries read. */
export function subscribeOutbox(listener: () => void): Release {
  void outboxReady();
  return changes.subscribe(listener);
}

/** Grows with every change. */
export const outboxRevision = (): number => revision;

/** Resolves when the stored entries are there, or can't be read. */
export const outboxReady = (): Promise<void> => (loading ??= load());

export function resetOutbox(): void {
  for (const timer of graces.values()) clearTimeout(timer);
  for (const memory of [graces, inFlight, settledEarly, knownStates, knownRows]) memory.clear();
  loading = undefined;
  changed();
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
  changed();
}

function endGrace(rumorId: EventId): void {
  clearTimeout(graces.get(rumorId));
  graces.delete(rumorId);
}

function persist(entry: ChannelOutboxEntry): void {
  entries.set(entry.rumorId, entry);
  changed();
}

function changed(): void {
  revision++;
  changes.notify();
}
