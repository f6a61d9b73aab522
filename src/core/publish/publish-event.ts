// How the signed-in account publishes: the event is signed, stored on the device, and only then sent.
import { BoundedMap } from '../bounded-map.ts';
import { nowSeconds } from '../clock.ts';
import { APP_NAME } from '../config/build-config.ts';
import { normalizeRelayList } from '../config/relay-url.ts';
import type { SignedInUser } from '../contracts/account.ts';
import {
  isPublishOutboxConflictError,
  isPublishQueuedError,
  isTooLargeError,
  PublishQueuedError,
} from '../contracts/errors.ts';
import type { EventTemplate, NostrEvent, Rumor } from '../contracts/events.ts';
import type { RelayPool } from '../contracts/relay.ts';
import type { EventStore } from '../contracts/store.ts';
import { registerExitReset } from '../exit-resets.ts';
import { translate } from '#src/i18n/translate.ts';
import { deliveryLock } from '../names/locks.ts';
import { editionAddress } from '../relay/newest-editions.ts';
import { isDateReason } from '../relay/refusal-kind.ts';
import { relayTimeSettled } from '../relay/relay-clock.ts';
import { isRefusal } from '../relay/relay-rejection-text.ts';
import { recordOwnEventId } from '../store/own-events.ts';
import { deliverEvent, deliverToFirst, type PublishTargets } from './deliver-event.ts';
import { relayErrorsIn } from './final-refusal.ts';
import { hasSignature, isReplaceableOrAddressableKind } from './outbox-record.ts';
import { enqueueOutbox } from './outbox.ts';
import { publishTimeoutFor } from './publish-timeout.ts';
import { holdTabLock } from './tab-locks.ts';
import { requireAcceptedSize } from './too-large.ts';

const NOT_LOGGED_IN = { id: 'useNostrPublish.notLoggedIn', defaultMessage: 'User is not logged in' };
const NO_RELAYS = {
  id: 'useNostrPublish.noRelays',
  defaultMessage: 'Add at least one relay before publishing this account state',
};
const PUBKEY_MISMATCH = {
  id: 'useNostrPublish.pubkeyMismatch',
  defaultMessage:
    'Signed event pubkey does not match the currently selected account. Please check your signer configuration.',
};
const PARTIALLY_QUEUED = {
  id: 'useNostrPublish.partiallyQueued',
  defaultMessage: 'Queued for {count, plural, one {# relay} other {# relays}} that did not accept it',
};
const NONE_ACCEPTED = {
  id: 'useNostrPublish.noneAccepted',
  defaultMessage: 'No requested relay accepted the event',
};
const UNSIGNED = {
  id: 'useNostrPublish.unsigned',
  defaultMessage: 'Cannot re-publish an unsigned event (its signature was not preserved).',
};

export interface PublishRequest {
  readonly kind: number;
  readonly content?: string;
  /** The app adds its own "client" tag in place of any other. */
  readonly tags?: readonly (readonly string[])[];
  /** In relay time. Default: now, but always later than the edition that this event replaces. */
  readonly created_at?: number;
  /** The edition that this event replaces. */
  readonly prev?: Pick<Rumor, 'tags'> & Partial<Pick<Rumor, 'created_at'>>;
  /** The only relay that gets the event. */
  readonly relay?: string;
  /** All of these relays get the event. Without `relay` and `relays`, the account's relays do. */
  readonly relays?: readonly string[];
  /** See `OutboxEnqueueOptions`. */
  readonly inheritPendingTargets?: boolean;
  /** Doesn't use the outbox: if no relay accepts the event now, it is neither sent later nor stored on the device. */
  readonly isOnlyForNow?: boolean;
  readonly onSigned?: (event: NostrEvent) => void;
  /** The event is in the outbox, so it will be sent, even if not now. */
  readonly onQueued?: (event: NostrEvent) => void;
}

export interface Publisher {
  readonly nostr: RelayPool;
  readonly eventStore: Promise<EventStore>;
  readonly user: SignedInUser | undefined;
}

/** By the address of a replaceable event, the timestamp that this page gave it last, in Unix seconds. */
const lastEditions = new BoundedMap<string, number>(100);

/** Resolves when the relays have the event. Rejects with a `PublishQueuedError` when it waits in the outbox. */
export async function publishEvent(publisher: Publisher, request: PublishRequest): Promise<NostrEvent> {
  const { user } = publisher;
  if (!user) throw new Error(translate(NOT_LOGGED_IN));
  const targets = parseTargets(request);
  await relayTimeSettled();
  const event = await user.signer.signEvent(completeTemplate(request, dateOf(request, user.pubkey)));
  if (event.pubkey !== user.pubkey) throw new Error(translate(PUBKEY_MISMATCH));
  const publishing = keepAndSend({ ...publisher, user }, event, targets, request);
  holdTabLock(deliveryLock(event.id), publishing);
  await publishing;
  return event;
}

/** Whether a relay may have refused an event because of its timestamp. */
export function isDateRefused(error: unknown): boolean {
  const cause = isPublishQueuedError(error) || isTooLargeError(error) ? error.cause : error;
  return relayErrorsIn(cause).some(
    (reason) => isRefusal(reason) && reason.kind !== 'size' && isDateReason(reason.message),
  );
}

/** Sends a signed event again, unchanged. */
export async function republishEvent(
  { nostr, user }: Pick<Publisher, 'nostr' | 'user'>,
  { event, relay }: { readonly event: NostrEvent; readonly relay?: string },
): Promise<NostrEvent> {
  if (!hasSignature(event)) throw new Error(translate(UNSIGNED));
  await recordOwnEventId(event.id);
  const signal = AbortSignal.timeout(publishTimeoutFor(user?.method));
  await (relay ? nostr.relay(relay) : nostr).event(event, { signal });
  return event;
}

/**
 * Each edition gets a later timestamp than the one before: of two editions with equal timestamps, relays may keep
 * either.
 */
function dateOf({ created_at, kind, prev, tags = [] }: PublishRequest, pubkey: string): number {
  const address = editionAddress({ kind, pubkey, tags });
  if (!address) return created_at ?? nowSeconds();
  const lastSecs = Math.max(lastEditions.get(address) ?? 0, prev?.created_at ?? 0);
  const secs = created_at ?? Math.max(nowSeconds(), lastSecs + 1);
  registerExitReset('published editions', () => lastEditions.clear());
  lastEditions.renew(address, secs);
  return secs;
}

export function completeTemplate(
  { kind, content = '', tags = [], created_at, prev }: PublishRequest,
  nowSecs: number,
): EventTemplate {
  const createdAtSecs = created_at ?? nowSecs;
  const complete = tags.filter(([name]) => name !== 'client').map((tag) => [...tag]);
  complete.push(['client', APP_NAME]);
  if (isReplaceableOrAddressableKind(kind) && publishedAt(complete) === undefined) {
    const first = prev ? publishedAt(prev.tags) : String(createdAtSecs);
    if (first !== undefined) complete.push(['published_at', first]);
  }
  return { kind, content, tags: complete, created_at: createdAtSecs };
}

const publishedAt = (tags: readonly (readonly string[])[]): string | undefined =>
  tags.find(([name]) => name === 'published_at')?.[1];

/** An invalid address would stay in the outbox forever, so it is rejected before signing. */
function parseTargets({ relay, relays }: PublishRequest): PublishTargets {
  if (relay && relays) throw new Error('Specify either relay or relays, not both');
  if (!relay && !relays) return {};
  const urls = normalizeRelayList(relays ?? [relay ?? '']);
  if (urls.length === 0) throw new Error(translate(NO_RELAYS));
  return relays ? { relays: urls } : { relay: urls[0] };
}

async function keepAndSend(
  { nostr, eventStore, user }: Publisher & { readonly user: SignedInUser },
  event: NostrEvent,
  targets: PublishTargets,
  { inheritPendingTargets, isOnlyForNow, onSigned, onQueued }: PublishRequest,
): Promise<void> {
  await requireAcceptedSize(nostr, event, targets, publishTimeoutFor(user.method));
  await recordOwnEventId(event.id);
  // If this fails, the relays still have it.
  const storeHere = () => eventStore.then((store) => store.event(event, { relay: targets.relay })).catch(() => {});
  if (!isOnlyForNow) void storeHere();
  const isQueued = !isOnlyForNow && (await enqueue(event, targets, inheritPendingTargets));
  onSigned?.(event);
  if (isQueued) onQueued?.(event);
  const timeoutMs = publishTimeoutFor(user.method);
  try {
    if (targets.relays) await sendToAll(nostr, event, targets.relays, timeoutMs);
    else await deliverToFirst(nostr, event, targets, timeoutMs);
  } catch (error) {
    throw isQueued ? new PublishQueuedError(event, error) : error;
  }
  // If the page were closed before the relay's answer, the event would take effect on this device alone.
  if (isOnlyForNow) await storeHere();
}

/** Returns whether the event is in the outbox. If not, the attempt that follows is the only one. */
async function enqueue(
  event: NostrEvent,
  { relay, relays }: PublishTargets,
  inheritPendingTargets: boolean | undefined,
): Promise<boolean> {
  try {
    await enqueueOutbox(event, relay, relays, { inheritPendingTargets });
    return true;
  } catch (error) {
    if (isPublishOutboxConflictError(error)) throw error;
    return false;
  }
}

async function sendToAll(
  nostr: RelayPool,
  event: NostrEvent,
  relays: readonly string[],
  timeoutMs: number,
): Promise<void> {
  const { accepted, rejected, errors } = await deliverEvent(nostr, event, { relays }, timeoutMs);
  if (rejected.length === 0) return;
  throw new AggregateError(
    errors,
    accepted.length > 0 ? translate(PARTIALLY_QUEUED, { count: rejected.length }) : translate(NONE_ACCEPTED),
  );
}
