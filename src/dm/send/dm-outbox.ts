// Messages written in private conversations that haven't been delivered. They are shown immediately in all tabs and
// stored on the device.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { DM_OUTBOX_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { DELETION_KIND, REACTION_KIND } from '#src/core/nostr/kinds.ts';
import { Deliveries } from '#src/core/publish/deliveries.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { nextTask } from '#src/core/store/next-task.ts';
import { isOnline } from '#src/shell/routes/online.ts';
import { joinPeerKey } from '../conversation-key.ts';
import { APP_UPDATE_KIND, isMessageKind } from '../protocol/kinds.ts';
import type { DmConversationKey, DmSendStatus } from '../types.ts';
import type { DmOutboxEntry } from './types.ts';

/** Most messages are delivered within this time, so they aren't marked as pending before. */
const GRACE_MS = 500;

const entries = new KvPrefixMap<DmOutboxEntry>({ prefix: DM_OUTBOX_PREFIX });
export const dmDeliveries = new Deliveries({ graceMs: GRACE_MS, stored: (id) => entries.latest(id) });
/** The last result of `unsentDmsOf` by conversation, so that it stays the same array while unchanged. */
const known = new BoundedMap<string, readonly UnsentDm[]>(16);
const NONE: readonly UnsentDm[] = [];

export interface UnsentDm {
  readonly entry: DmOutboxEntry;
  readonly status: DmSendStatus;
}

export const getDmOutboxEntry = (id: EventId): DmOutboxEntry | undefined => entries.get(id);

export const putDmOutboxEntry = (entry: DmOutboxEntry): void => entries.set(entry.id, entry);

/** Does nothing if the entry is gone because the message was delivered or discarded, possibly in another tab. */
export function patchDmOutboxEntry(id: EventId, change: (entry: DmOutboxEntry) => Partial<DmOutboxEntry>): void {
  if (entries.get(id)) void entries.update(id, (entry) => entry && { ...entry, ...change(entry) });
}

export function removeDmOutboxEntry(id: EventId): void {
  if (entries.get(id)) entries.delete(id);
}

/** Notifies when an entry is added, changed or removed, in any tab. */
export const onDmOutboxEntries = (listener: () => void): Release => entries.subscribe(listener);

/**
 * For components: also notifies of progress in the delivery, and loads the stored entries. The listener is called in
 * the next task. With a key on this device the message has left by then, so others see it sooner.
 */
export function subscribeDmOutbox(listener: () => void): Release {
  void dmOutboxReady();
  const notify = () => nextTask(listener);
  const releases = [entries.subscribe(notify), dmDeliveries.subscribe(notify)];
  return () => {
    for (const release of releases) release();
  };
}

export function dmOutboxReady(): Promise<void> {
  registerExitReset('private outbox', reset);
  return entries.ready();
}

/** Oldest first. */
export const dmOutboxOf = (viewer: Pubkey): DmOutboxEntry[] =>
  entries
    .ids()
    .flatMap((id) => entries.get(id) ?? [])
    .filter((entry) => entry.viewer === viewer)
    .toSorted((a, b) => a.writtenMs - b.writtenMs);

/** Whether the message expired before it could be sent, so that nobody would see it. */
export const isOverdue = ({ rumors, state }: DmOutboxEntry): boolean =>
  state !== 'arrived' && isExpired(rumors[0]!.tags, nowSeconds());

/** Whether nobody has seen any version of the message. It then stays until the user sends it again or discards it. */
export const isUnseenMessage = ({ replaces, rumors }: DmOutboxEntry): boolean =>
  !replaces && isMessageKind(rumors[0]!.kind);

/** Reactions, deletions and updates of apps take effect on this device at once and have no retry button. */
export const isQuietChange = ({ rumors }: DmOutboxEntry): boolean =>
  [DELETION_KIND, REACTION_KIND, APP_UPDATE_KIND].includes(rumors[0]!.kind);

/** Results of `asShown`, so that overdue messages keep their identity. */
const lasting = new WeakMap<DmOutboxEntry, DmOutboxEntry>();

/** Removes the expiration of an overdue message, which would hide it from its author. */
function asShown(entry: DmOutboxEntry): DmOutboxEntry {
  if (!isOverdue(entry) || !isUnseenMessage(entry)) return entry;
  const known = lasting.get(entry);
  if (known) return known;
  const [first, ...others] = entry.rumors;
  const tags = first!.tags.filter(([name]) => name !== 'expiration');
  const shown = { ...entry, rumors: [{ ...first!, tags }, ...others] };
  lasting.set(entry, shown);
  return shown;
}

/** Oldest first. Returns the same array while its content is unchanged. */
export function unsentDmsOf(
  viewer: Pubkey | undefined,
  conversation: DmConversationKey | undefined,
): readonly UnsentDm[] {
  if (!viewer || !conversation) return NONE;
  const unsent = dmOutboxOf(viewer)
    .filter(({ peers }) => joinPeerKey(peers) === conversation)
    .map((entry) => ({ entry: asShown(entry), status: statusOf(entry) }));
  const key = `${viewer}:${conversation}`;
  const before = known.get(key) ?? NONE;
  const isSame = ({ entry, status }: UnsentDm, at: number) =>
    entry === before[at]?.entry && status === before[at].status;
  if (unsent.length === before.length && unsent.every(isSame)) return before;
  known.renew(key, unsent);
  return unsent;
}

/** As currently stored on the device: another tab may just have sent or discarded it. */
export const latestDmOutboxEntry = (id: EventId): Promise<DmOutboxEntry | undefined> => entries.latest(id);

/**
 * Whether the entry can be sent without prompting the user. A key on this device never prompts; with other signers,
 * everything must already be sealed.
 */
export const leavesByItself = ({ method, peers, rumors, seals, viewer }: DmOutboxEntry): boolean =>
  method === 'nsec' || rumors.every(({ id }) => [...peers, viewer].every((reader) => `${id}:${reader}` in seals));

/** Undefined while all goes well. */
function statusOf(entry: DmOutboxEntry): DmSendStatus {
  const { id, state } = entry;
  if (state === 'arrived') return undefined;
  if (state === 'sending' && dmDeliveries.has(id)) return dmDeliveries.isSlow(id) ? 'pending' : undefined;
  const waits = !isOverdue(entry) && leavesByItself(entry) && (state === 'sending' || !isOnline());
  return waits ? 'pending' : 'failed';
}

function reset(): void {
  dmDeliveries.reset();
  known.clear();
}
