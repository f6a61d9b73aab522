// What people do with what they write in a conversation: send it, send it again, take it back. What a closed page has
// left undone is done here too.
import { BoundedSet } from '#src/core/bounded-set.ts';
import { deviceMs } from '#src/core/clock.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { deliveryLock } from '#src/core/names/locks.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { holdTabLock, ifTabLockIsFree } from '#src/core/publish/tab-locks.ts';
import { watchUnsent } from '#src/core/publish/watch-unsent.ts';
import { relayTimeSettled } from '#src/core/relay/relay-clock.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { isMessageKind } from '../protocol/kinds.ts';
import { buildDmRumor } from '../protocol/rumor.ts';
import { dm17DeletionTags } from '../protocol/rumor-tags.ts';
import { deliverLetters } from './deliver-letters.ts';
import {
  dmOutboxOf,
  dmOutboxReady,
  getDmOutboxEntry,
  isDmUnderway,
  isStillOwed,
  leavesByItself,
  noteDmUnderway,
  putDmOutboxEntry,
  removeDmOutboxEntry,
} from './dm-outbox.ts';
import type { DmDelivery, DmOutboxEntry } from './types.ts';

interface Letters {
  readonly peers: readonly Pubkey[];
  /** The first one is what the person sees as sent or not. */
  readonly rumors: readonly [Rumor, ...Rumor[]];
  readonly replaces?: EventId;
  readonly firstContact?: boolean;
}

const isDeletion = ({ kind }: Rumor): boolean => kind === DELETION_KIND;

/** Shows at once. It leaves now, and later again until it has arrived. */
export function sendLetters(delivery: DmDelivery, { firstContact = false, peers, replaces, rumors }: Letters): void {
  // What the replaced message was to replace in its turn has to go all the same.
  const formerDeletions = (replaces && getDmOutboxEntry(replaces)?.rumors.filter(isDeletion)) || [];
  const entry: DmOutboxEntry = {
    id: rumors[0].id as EventId,
    viewer: delivery.self,
    method: delivery.method,
    peers,
    rumors: [...rumors, ...formerDeletions],
    ...(replaces && { replaces }),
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

/** For a message that the person saw fail. */
export function retryLetters(delivery: DmDelivery, id: EventId): void {
  const entry = getDmOutboxEntry(id);
  if (!entry || isDmUnderway(id)) return;
  start(delivery, { ...entry, state: entry.state === 'arrived' ? 'arrived' : 'sending', firstContact: false });
}

/** Takes back what was not sent. Those who have it already, or may just be getting it, are told to delete it. */
export function discardLetters(delivery: DmDelivery, id: EventId): void {
  const entry = getDmOutboxEntry(id);
  if (!entry) return;
  removeDmOutboxEntry(id);
  const { peers, rumors, taken } = entry;
  const hasLeft = (rumor: Rumor) => isDmUnderway(id) || taken.some((name) => name.startsWith(rumor.id));
  const deletions = rumors
    .filter((rumor) => !isDeletion(rumor) && hasLeft(rumor))
    .map((rumor) =>
      buildDmRumor({
        kind: DELETION_KIND,
        content: '',
        tags: dm17DeletionTags(peers, rumor.id, rumor.kind),
        pubkey: delivery.self,
      }),
    );
  const [first, ...others] = deletions;
  if (first) sendLetters(delivery, { peers, rumors: [first, ...others] });
}

/** Sends what earlier pages have left, and what no relay has taken yet, whenever there is hope. */
export const watchDmOutbox = (delivery: DmDelivery): Release =>
  watchUnsent({
    ready: dmOutboxReady,
    isWaiting: () => dmOutboxOf(delivery.self).length > 0,
    send: () => {
      for (const entry of dmOutboxOf(delivery.self)) {
        // Another tab may be at it.
        void ifTabLockIsFree(deliveryLock(entry.id), () => resume(delivery, entry.id));
      }
    },
  });

/** By entry, each once a page: the person may have said no to it. */
const sentAlong = new BoundedSet<string>(1_000);

/**
 * Deletions, reactions and the copies for the own devices have no button that sends them again. When the signer was away,
 * they wait for the next thing that the person has it sign.
 */
function sendAlong(delivery: DmDelivery): void {
  for (const entry of dmOutboxOf(delivery.self)) {
    const isSilent = entry.state === 'arrived' || !entry.rumors.some(({ kind }) => isMessageKind(kind));
    if (!isSilent || leavesByItself(entry) || isDmUnderway(entry.id) || !sentAlong.addNew(entry.id)) continue;
    void ifTabLockIsFree(deliveryLock(entry.id), () => resume(delivery, entry.id, true));
  }
}

async function resume(delivery: DmDelivery, id: EventId, mayAsk = false): Promise<void> {
  // A clock that is ahead would give up what has time left.
  await relayTimeSettled();
  if (isDmUnderway(id) || !(await isStillOwed(id))) return;
  const entry = getDmOutboxEntry(id);
  if (!entry) return;
  if (entry.state !== 'arrived' && isExpired(entry.rumors[0]!.tags)) return removeDmOutboxEntry(id);
  if (mayAsk || leavesByItself(entry)) await deliver(delivery, entry);
}

function start(delivery: DmDelivery, entry: DmOutboxEntry): void {
  putDmOutboxEntry(entry);
  const sending = deliver(delivery, entry);
  holdTabLock(deliveryLock(entry.id), sending);
  void sending.then(() => getDmOutboxEntry(entry.id) || sendAlong(delivery));
}

async function deliver(delivery: DmDelivery, entry: DmOutboxEntry): Promise<void> {
  const end = noteDmUnderway(entry.id);
  try {
    await deliverLetters(delivery, entry);
  } finally {
    end();
  }
}
