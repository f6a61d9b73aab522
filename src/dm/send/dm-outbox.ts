// What has been written in private conversations and not arrived. It shows at once in all tabs and outlives the page.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { DM_OUTBOX_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { Deliveries } from '#src/core/publish/deliveries.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { nextTask } from '#src/core/store/next-task.ts';
import { isOnline } from '#src/shell/routes/online.ts';
import { joinPeerKey } from '../conversation-key.ts';
import { isMessageKind } from '../protocol/kinds.ts';
import type { DmConversationKey, DmSendStatus } from '../types.ts';
import type { DmOutboxEntry } from './types.ts';

/** Most messages arrive sooner, and nobody needs to hear that they are on their way. */
const GRACE_MS = 500;

const entries = new KvPrefixMap<DmOutboxEntry>({ prefix: DM_OUTBOX_PREFIX });
export const dmDeliveries = new Deliveries({ graceMs: GRACE_MS, stored: (id) => entries.latest(id) });
/** What each conversation got last: the same list while nothing in it changes. */
const known = new BoundedMap<string, readonly UnsentLetter[]>(16);
const NONE: readonly UnsentLetter[] = [];

export interface UnsentLetter {
  readonly entry: DmOutboxEntry;
  readonly status: DmSendStatus;
}

export const getDmOutboxEntry = (id: EventId): DmOutboxEntry | undefined => entries.get(id);

export const putDmOutboxEntry = (entry: DmOutboxEntry): void => entries.set(entry.id, entry);

/** Does nothing once the entry is gone: the message has arrived, or was taken back, be it in another tab. */
export function patchDmOutboxEntry(id: EventId, change: (entry: DmOutboxEntry) => Partial<DmOutboxEntry>): void {
  if (entries.get(id)) void entries.update(id, (entry) => entry && { ...entry, ...change(entry) });
}

export function removeDmOutboxEntry(id: EventId): void {
  if (entries.get(id)) entries.delete(id);
}

/** Hears when something is written, changed or gone, in whichever tab. */
export const onDmOutboxEntries = (listener: () => void): Release => entries.subscribe(listener);

/**
 * The same, and what becomes of it on its way. Also has the stored entries read. It is for what draws them: by the next task
 * a message has left if a key of this device signs it, and others see it sooner.
 */
export function subscribeDmOutbox(listener: () => void): Release {
  void dmOutboxReady();
  const tell = () => nextTask(listener);
  const releases = [entries.subscribe(tell), dmDeliveries.subscribe(tell)];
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

/** It was to disappear before it could be sent: nobody would see it any more. */
export const isOverdue = ({ rumors, state }: DmOutboxEntry): boolean =>
  state !== 'arrived' && isExpired(rumors[0]!.tags, nowSeconds());

/** Nobody has seen the message in any version, so it stays until the person sends it again or takes it back. */
export const isUnseenMessage = ({ replaces, rumors }: DmOutboxEntry): boolean =>
  !replaces && isMessageKind(rumors[0]!.kind);

/** Overdue messages as their author sees them, so that each stays the same object. */
const lasting = new WeakMap<DmOutboxEntry, DmOutboxEntry>();

/** Without its expiration, which would hide an overdue message from its author. */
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

/** Oldest first. The same list while nothing in it has changed. */
export function unsentLettersOf(
  viewer: Pubkey | undefined,
  conversation: DmConversationKey | undefined,
): readonly UnsentLetter[] {
  if (!viewer || !conversation) return NONE;
  const unsent = dmOutboxOf(viewer)
    .filter(({ peers }) => joinPeerKey(peers) === conversation)
    .map((entry) => ({ entry: asShown(entry), status: statusOf(entry) }));
  const key = `${viewer}:${conversation}`;
  const before = known.get(key) ?? NONE;
  const isSame = ({ entry, status }: UnsentLetter, at: number) =>
    entry === before[at]?.entry && status === before[at].status;
  if (unsent.length === before.length && unsent.every(isSame)) return before;
  known.renew(key, unsent);
  return unsent;
}

/** As the device has it now: another tab may just have sent it or taken it back. */
export const latestDmOutboxEntry = (id: EventId): Promise<DmOutboxEntry | undefined> => entries.latest(id);

/** Nobody is asked for a signature at a moment that they have not chosen. A key of this device asks nobody. */
export const leavesByItself = ({ method, peers, rumors, seals, viewer }: DmOutboxEntry): boolean =>
  method === 'nsec' || rumors.every(({ id }) => [...peers, viewer].every((reader) => `${id}:${reader}` in seals));

/** Nothing while all goes well. */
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
