// Stores messages that may not have reached any relay. They are shown in all tabs immediately, survive reloads, and can
// be sent again. The sending itself is done elsewhere.
import { deviceMs } from '#src/core/clock.ts';
import type { ChannelId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { CHANNEL_OUTBOX_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { Deliveries } from '#src/core/publish/deliveries.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { isOnline } from '#src/shell/routes/online.ts';
import { CHANNEL_EDIT_KIND } from '#src/community/protocol/kinds.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { outboxEntryToRow } from './outbox-rows.ts';
import type { ChannelOutboxEntry, SendState } from './types.ts';

/** Most messages are signed faster. Only slower ones are shown as pending. */
const GRACE_MS = 300;
const MAX_SETTLED_EARLY = 20_000;

const entries = new KvPrefixMap<ChannelOutboxEntry>({ prefix: CHANNEL_OUTBOX_PREFIX });
export const channelDeliveries = new Deliveries({ graceMs: GRACE_MS, stored: (id) => entries.latest(id) });
/** Rumors seen on a relay before the stored entries were loaded. */
const settledEarly = new Set<EventId>();
let loading: Promise<void> | undefined;

/** The last results by viewer and channel, to return the same object while its content is unchanged. */
const knownStates = new Map<string, ReadonlyMap<EventId, SendState>>();
const knownRows = new Map<string, readonly OpenedRumorRow[]>();

/** Adds or replaces an entry. Stored before it is signed, because the page may close at any time. */
export function putOutboxEntry(entry: Omit<ChannelOutboxEntry, 'updatedAt'>, isInFlight = true): void {
  const { rumorId } = entry;
  void outboxReady();
  if (isInFlight) channelDeliveries.begin(rumorId);
  else channelDeliveries.end(rumorId);
  entries.set(rumorId, { ...entry, updatedAt: deviceMs() });
}

/** Changes an entry. Does nothing if it doesn't exist or another tab has just discarded it. */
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

/** Entries that this page has sent or taken over from another. */
export const entriesAwaitingReadBack = (): ChannelOutboxEntry[] =>
  (entries.ids() as EventId[])
    .flatMap((rumorId) => entries.get(rumorId) ?? [])
    .filter(({ rumorId, verifyAt, wrap }) => verifyAt !== undefined && wrap && channelDeliveries.isHere(rumorId));

export function failOutboxEntry(rumorId: EventId): void {
  if (getOutboxEntry(rumorId)?.state !== 'failed') patchOutboxEntry(rumorId, { state: 'failed' });
  channelDeliveries.end(rumorId);
}

/**
 * Call this for rumors received from a relay. Entries that still have to be read back stay, because a single relay
 * isn't sufficient.
 */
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

/** Loads the entry from the device, because another tab may have just sent or discarded it. */
export const latestOutboxEntry = (rumorId: EventId): Promise<ChannelOutboxEntry | undefined> => entries.latest(rumorId);

/** `undefined` unless there is something to show. */
export function outboxDisplayState({ rumorId, state, wrap }: ChannelOutboxEntry): SendState | undefined {
  // Signed messages are sent automatically once the device is online.
  if (state === 'failed') return wrap && !isOnline() ? 'pending' : 'failed';
  if (state !== 'signing') return undefined;
  // The page that was signing it has been closed.
  if (!channelDeliveries.has(rumorId)) return 'failed';
  return channelDeliveries.isSlow(rumorId) ? 'pending' : undefined;
}

/** The edit of this message that isn't signed yet, or whose page was closed before that. */
export const unsignedEditOf = (messageId: EventId): EventId | undefined =>
  (entries.ids() as EventId[]).find((id) => {
    const entry = entries.get(id);
    return entry && editedBy(entry) === messageId;
  });

const editedBy = ({ kind, tags, wrap }: ChannelOutboxEntry): EventId | undefined =>
  kind === CHANNEL_EDIT_KIND && !wrap ? (tagValue(tags, 'e') as EventId | undefined) : undefined;

/**
 * The states of a channel's messages that aren't sent yet or have failed. The same map while its content is unchanged.
 * An unsigned edit has its state at the edited message.
 */
export function pendingSendStates(viewer: Pubkey, channelIdHex: ChannelId): ReadonlyMap<EventId, SendState> {
  const states = new Map<EventId, SendState>();
  for (const entry of outboxEntriesOf(viewer)) {
    const state = entry.channelIdHex === channelIdHex ? outboxDisplayState(entry) : undefined;
    if (state) states.set(editedBy(entry) ?? entry.rumorId, state);
  }
  const key = `${viewer}:${channelIdHex}`;
  const known = knownStates.get(key);
  if (known?.size === states.size && [...states].every(([id, state]) => known.get(id) === state)) return known;
  knownStates.set(key, states);
  return states;
}

/**
 * A channel's messages that may be missing in the store, because they aren't signed or the page closed immediately
 * afterwards. The same array while its content is unchanged.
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

/** Notifies when an entry is added, changed or removed in any tab. */
export const onOutboxEntries = (listener: () => void): Release => entries.subscribe(listener);

/** Like `onOutboxEntries`, but also notifies about the progress of deliveries. Starts loading the stored entries. */
export function subscribeOutbox(listener: () => void): Release {
  void outboxReady();
  const releases = [entries.subscribe(listener), channelDeliveries.subscribe(listener)];
  return () => {
    for (const release of releases) release();
  };
}

/** Resolves when the stored entries have been loaded, or can't be. */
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
