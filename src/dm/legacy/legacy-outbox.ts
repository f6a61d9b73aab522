// Old-style messages (NIP-04) that were written but not delivered. They are shown immediately and stored on the device.
import { randomId } from '#src/accounts/signers/random-id.ts';
import { BoundedMap } from '#src/core/bounded-map.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { LEGACY_DM_OUTBOX_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { deliveryLock } from '#src/core/names/locks.ts';
import { LEGACY_DM_SCOPE } from '#src/core/names/wire-scopes.ts';
import { ifTabLockIsFree, withTabLock } from '#src/core/publish/tab-locks.ts';
import { watchUnsent } from '#src/core/publish/watch-unsent.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { recordOwnEventId } from '#src/core/store/own-events.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { setDecryptedPlaintext } from '#src/core/store/plaintext-memo.ts';
import { awaitInbox, findInbox } from '../send/await-inbox.ts';
import { deliverToInbox } from '../send/deliver-to-inbox.ts';
import type { DmDelivery } from '../send/types.ts';
import { LEGACY_MESSAGE_KIND } from './legacy-messages.ts';

export interface LegacyOutboxEntry {
  readonly id: string;
  readonly viewer: Pubkey;
  readonly peer: Pubkey;
  readonly text: string;
  /** Unix seconds. */
  readonly createdAt: number;
  /** Signed only once, so that a retry sends the same event. */
  readonly event?: NostrEvent;
  /** `arrived`: the recipient has the message, and only the copy for the account's own devices is missing. */
  readonly state: 'sending' | 'failed' | 'arrived';
}

const entries = new KvPrefixMap<LegacyOutboxEntry>({ prefix: LEGACY_DM_OUTBOX_PREFIX });
/** Messages sent by this page. They keep their rows in the conversation, also after they are loaded from the store. */
const sent = new BoundedMap<string, LegacyOutboxEntry>(100);
let known: readonly LegacyOutboxEntry[] = [];

/** Also loads the stored messages. */
export function subscribeLegacyOutbox(listener: () => void): Release {
  void legacyOutboxReady();
  return entries.subscribe(listener);
}

export function legacyOutboxReady(): Promise<void> {
  registerExitReset('old-style outbox', () => sent.clear());
  return entries.ready();
}

/**
 * The unsent messages of all accounts, and those sent by this page. Returns the same array while its content is
 * unchanged.
 */
export function legacyOutbox(): readonly LegacyOutboxEntry[] {
  const current = [...sent.values(), ...unsentEntries()];
  if (current.length !== known.length || current.some((entry, at) => entry !== known[at])) known = current;
  return known;
}

/** The message is in the conversation when this returns. */
export function sendLegacyMessage(
  delivery: DmDelivery,
  store: Promise<EventStore>,
  message: Pick<LegacyOutboxEntry, 'peer' | 'text' | 'createdAt'>,
): void {
  const id = `pending:${randomId()}`;
  entries.set(id, { id, viewer: delivery.self, ...message, state: 'sending' });
  void withTabLock(deliveryLock(id), () => deliver(delivery, store, id));
}

/** For a message that the user saw fail. */
export function retryLegacyMessage(delivery: DmDelivery, store: Promise<EventStore>, id: string): void {
  patch(id, ({ state }) => ({ state: state === 'failed' ? 'sending' : state }));
  void withTabLock(deliveryLock(id), () => deliver(delivery, store, id));
}

/** Removes the message immediately. Resolves when it is deleted from the device. */
export async function discardLegacyMessage(id: string): Promise<void> {
  entries.delete(id);
  await entries.latest(id);
}

/** Sends messages left by earlier pages, and retries those that no relay has accepted, whenever this may succeed. */
export const watchLegacyOutbox = (delivery: DmDelivery, store: Promise<EventStore>): Release =>
  watchUnsent({
    ready: legacyOutboxReady,
    isWaiting: () => unsentEntries().some(({ viewer }) => viewer === delivery.self),
    send() {
      for (const { id, viewer } of unsentEntries()) {
        // Another tab may be sending it.
        if (viewer === delivery.self) void ifTabLockIsFree(deliveryLock(id), () => resume(delivery, store, id));
      }
    },
  });

async function resume(delivery: DmDelivery, store: Promise<EventStore>, id: string): Promise<void> {
  // Another tab may just have sent it.
  const entry = await entries.latest(id);
  // External signers may prompt the user, so they are only used when the user sends the message.
  if (entry?.event || delivery.method === 'nsec') await deliver(delivery, store, id);
  else patch(id, () => ({ state: 'failed' }));
}

const unsentEntries = (): LegacyOutboxEntry[] => entries.ids().flatMap((id) => entries.get(id) ?? []);

/** Does nothing if the message is gone because it was delivered or discarded. */
function patch(id: string, change: (entry: LegacyOutboxEntry) => Partial<LegacyOutboxEntry>): void {
  if (entries.get(id)) void entries.update(id, (entry) => entry && { ...entry, ...change(entry) });
}

/** Never rejects; the message's state says what happened. */
async function deliver(delivery: DmDelivery, store: Promise<EventStore>, id: string): Promise<void> {
  const entry = entries.get(id);
  if (!entry) return;
  try {
    const event = entry.event ?? (await sign(delivery, entry));
    const { isCurrent, relays: inbox } = await findInbox(delivery, entry.peer);
    if (entry.state !== 'arrived') {
      // The account's own relays come later, because they would show the message as sent on its other devices.
      const ownRelays = inbox.length > 0 ? [] : delivery.ownRelays;
      await deliverToInbox({ ...delivery, ownRelays }, inbox, event, () => {});
      if (!isCurrent) awaitInbox(delivery, { event, reader: entry.peer, sentTo: inbox });
      await (await store).event(event);
      patch(id, () => ({ state: 'arrived' }));
    }
    if (inbox.length > 0) await deliverToInbox(delivery, [], event, () => {});
    const arrived = entries.get(id);
    if (arrived) sent.set(id, arrived);
    entries.delete(id);
    announceWireScopes([LEGACY_DM_SCOPE]);
  } catch {
    // The signer was unavailable or refused, or no relay was reachable. The user can try again.
    patch(id, ({ state }) => ({ state: state === 'arrived' ? state : 'failed' }));
  }
}

async function sign({ signer }: DmDelivery, { createdAt, id, peer, text }: LegacyOutboxEntry): Promise<NostrEvent> {
  if (!signer.nip04) throw new Error('NIP-04 encryption not supported by signer');
  const content = await signer.nip04.encrypt(peer, text);
  const tags = [['p', peer]];
  const event = await signer.signEvent({ kind: LEGACY_MESSAGE_KIND, content, tags, created_at: createdAt });
  setDecryptedPlaintext(event.id, text);
  await recordOwnEventId(event.id); // Relays send the event back, and it must not notify.
  patch(id, () => ({ event }));
  return event;
}
