// The user's actions on outgoing messages: send, retry and discard. Also sends what a closed page has left.
import { BoundedSet } from '#src/core/bounded-set.ts';
import { deviceMs, nowSeconds } from '#src/core/clock.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { registerDeletionCheck } from '#src/core/publish/deletion-checks.ts';
import { watchUnsent } from '#src/core/publish/watch-unsent.ts';
import { relayTimeSettled } from '#src/core/relay/relay-clock.ts';
import { isOnline } from '#src/shell/routes/online.ts';
import { expirationOf, expiresAtFor } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { isMessageKind } from '../protocol/kinds.ts';
import { buildDmRumor } from '../protocol/rumor.ts';
import { dm17DeletionTags, withExpiration } from '../protocol/rumor-tags.ts';
import { deletedRumorIds } from '../store/dm-store.ts';
import { storeOwnRumors } from '../store/store-rows.ts';
import { deliverDm } from './deliver-dm.ts';
import {
  dmDeliveries,
  dmOutboxOf,
  dmOutboxReady,
  getDmOutboxEntry,
  isOverdue,
  isQuietChange,
  isUnseenMessage,
  latestDmOutboxEntry,
  leavesByItself,
  onDmOutboxEntries,
  patchDmOutboxEntry,
  putDmOutboxEntry,
  removeDmOutboxEntry,
} from './dm-outbox.ts';
import type { DmDelivery, DmOutboxEntry } from './types.ts';

interface OutgoingDm {
  readonly peers: readonly Pubkey[];
  /** The user sees the status of the first one. */
  readonly rumors: readonly [Rumor, ...Rumor[]];
  readonly replaces?: EventId;
  readonly firstContact?: boolean;
}

const written = new BoundedSet<string>(100);

/** Two equal messages in the same second would have the same id and count as one, so the second one is dated later. */
export function newRumor(input: Parameters<typeof buildDmRumor>[0]): Rumor {
  let rumor = buildDmRumor(input);
  while (!written.addNew(rumor.id)) rumor = buildDmRumor({ ...input, createdAt: rumor.created_at + 1 });
  return rumor;
}

const isDeletion = ({ kind }: Rumor): boolean => kind === DELETION_KIND;

/** Shows the message immediately. It is sent now, and retried until it is delivered. */
export function sendDm(delivery: DmDelivery, { firstContact = false, peers, replaces, rumors }: OutgoingDm): void {
  // If the replaced message was itself an unsent edit, the original must still be deleted. These deletions get the new
  // edit's date, which links them to it.
  const createdAt = rumors.find(isDeletion)?.created_at;
  const former = replaces && getDmOutboxEntry(replaces);
  const formerDeletions = ((former && former.rumors.filter(isDeletion)) || []).map((deletion) =>
    buildDmRumor({ ...deletion, createdAt }),
  );
  const isFirstVersion = !replaces || (former && former.state !== 'arrived' && !former.replaces);
  const entry: DmOutboxEntry = {
    id: rumors[0].id as EventId,
    viewer: delivery.self,
    method: delivery.method,
    peers,
    rumors: [...rumors, ...formerDeletions],
    ...(!isFirstVersion && { replaces }),
    firstContact,
    state: 'sending',
    seals: {},
    taken: [],
    writtenMs: deviceMs(),
  };
  void dmOutboxReady();
  if (replaces) removeDmOutboxEntry(replaces);
  start(delivery, entry);
}

/** For a message that the user saw fail. */
export function retryDm(delivery: DmDelivery, id: EventId): void {
  const entry = getDmOutboxEntry(id);
  if (!entry || dmDeliveries.has(id)) return;
  if (isOverdue(entry)) return writeAnew(delivery, entry);
  start(delivery, { ...entry, state: entry.state === 'arrived' ? 'arrived' : 'sending', firstContact: false });
}

/** Sends an overdue message with a new date and the same lifetime. `rumor` has its current content. */
export function writeAnew(delivery: DmDelivery, { id, peers, rumors }: DmOutboxEntry, rumor = rumors[0]!): void {
  const { content, kind, pubkey } = rumor;
  const { created_at, tags } = rumors[0]!;
  const createdAt = nowSeconds();
  const expiresAt = expiresAtFor(kind, createdAt * 1000, (expirationOf(tags) ?? 0) - created_at);
  const lasting = rumor.tags.filter(([name = '']) => !['edited', 'expiration', 'ms'].includes(name));
  removeDmOutboxEntry(id);
  sendDm(delivery, {
    peers,
    rumors: [newRumor({ kind, content, tags: withExpiration(lasting, expiresAt), createdAt, pubkey })],
  });
}

/**
 * Discards an unsent message. Readers who have it, or may be receiving it, get a deletion. If it was an edit, the
 * previous version reappears, unless `isDeleted` is set. Returns the deletions.
 */
export function discardDm(delivery: DmDelivery, id: EventId, isDeleted = false): readonly Rumor[] {
  const entry = getDmOutboxEntry(id);
  if (!entry) return [];
  const isSending = dmDeliveries.has(id);
  const { peers, rumors, taken } = entry;
  const hasLeft = (rumor: Rumor) => isSending || taken.some((key) => key.startsWith(rumor.id));
  if (!isDeleted && rumors.some((rumor) => isDeletion(rumor) && hasLeft(rumor))) {
    // Some readers have already deleted the previous version. So the edit stays, and isn't sent to anyone else.
    void storeOwnRumors(entry.viewer, rumors).then((isStored) => isStored && removeDmOutboxEntry(id));
    return [];
  }
  removeDmOutboxEntry(id);
  const deletions = rumors.flatMap((rumor) => {
    if (isDeletion(rumor)) return isDeleted ? rumor : [];
    if (!hasLeft(rumor)) return [];
    const tags = dm17DeletionTags(peers, rumor.id, rumor.kind);
    return buildDmRumor({ kind: DELETION_KIND, content: '', tags, pubkey: delivery.self });
  });
  const [first, ...others] = deletions;
  if (first) sendDm(delivery, { peers, rumors: [first, ...others] });
  return deletions;
}

/**
 * Sends messages left by earlier pages, and retries those that no relay has accepted, whenever this may succeed. Also
 * takes over messages from other tabs when they close.
 */
export function watchDmOutbox(delivery: DmDelivery): Release {
  const takeOver = async (id: EventId) => {
    if ((await latestDmOutboxEntry(id))?.state === 'sending') await resume(delivery, id);
  };
  const followOtherTabs = () => {
    for (const { id, state } of dmOutboxOf(delivery.self)) {
      if (state === 'sending' && !dmDeliveries.isHere(id)) void dmDeliveries.whenFree(id, () => takeOver(id));
    }
  };
  const releases = [
    watchUnsent({
      ready: dmOutboxReady,
      isWaiting: () => dmOutboxOf(delivery.self).length > 0,
      send: () => {
        for (const { id } of dmOutboxOf(delivery.self)) void dmDeliveries.ifFree(id, () => resume(delivery, id));
      },
    }),
    onDmOutboxEntries(followOtherTabs),
    registerDeletionCheck('dm', async ({ rumorId }) => {
      const message = { author: delivery.self, rumorId: rumorId as EventId };
      return (await deletedRumorIds(delivery.self, [message])).size > 0;
    }),
  ];
  followOtherTabs();
  return () => {
    for (const release of releases) release();
  };
}

/** Entries that `sendAlong` has tried. Each is tried only once per page, because the user may have refused it. */
const sentAlong = new BoundedSet<string>(1_000);

/**
 * Deletions, reactions and copies for the account's own devices have no retry button. If the signer was unavailable,
 * they are sent along with the next message that the user signs.
 */
function sendAlong(delivery: DmDelivery): void {
  for (const entry of dmOutboxOf(delivery.self)) {
    const isSilent = entry.state === 'arrived' || !entry.rumors.some(({ kind }) => isMessageKind(kind));
    if (!isSilent || leavesByItself(entry) || dmDeliveries.has(entry.id) || !sentAlong.addNew(entry.id)) continue;
    void dmDeliveries.ifFree(entry.id, () => resume(delivery, entry.id, true));
  }
}

async function resume(delivery: DmDelivery, id: EventId, mayAsk = false): Promise<void> {
  // With a clock that is ahead, messages would be dropped before they expire.
  await relayTimeSettled();
  const entry = await latestDmOutboxEntry(id);
  if (!entry) return;
  if (isOverdue(entry) && !isUnseenMessage(entry)) return removeDmOutboxEntry(id);
  // The page was closed before it was signed. Most signers can't be reached offline.
  const isInterrupted = entry.state === 'sending' && isQuietChange(entry);
  if (isInterrupted && !isOnline()) return;
  if (!isOverdue(entry) && (mayAsk || isInterrupted || leavesByItself(entry))) await deliver(delivery, entry);
  else if (entry.state === 'sending') patchDmOutboxEntry(id, () => ({ state: 'failed' }));
}

function start(delivery: DmDelivery, entry: DmOutboxEntry): void {
  // Must come first; otherwise this tab would assume that another tab is sending the entry.
  dmDeliveries.begin(entry.id);
  putDmOutboxEntry(entry);
  void deliver(delivery, entry).then(() => getDmOutboxEntry(entry.id) || sendAlong(delivery));
}

async function deliver(delivery: DmDelivery, entry: DmOutboxEntry): Promise<void> {
  dmDeliveries.begin(entry.id);
  try {
    await deliverDm(delivery, entry);
  } finally {
    dmDeliveries.end(entry.id);
  }
}
