// Events that some relay has, but others lack. Each account sends its own, and only to relays that it still uses.
import { clockOffsetMs, deviceMs } from '../clock.ts';
import { getActivePubkey } from '../config/active-account.ts';
import type { NostrEvent } from '../contracts/events.ts';
import type { Pubkey } from '../contracts/ids.ts';
import type { KvEntry } from '../contracts/store.ts';
import { owedEventsPrefix } from '../names/kv-prefixes.ts';
import { getLocalDb } from '../store/local-db.ts';
import { nextTask } from '../store/next-task.ts';
import { getWireSpec } from '../wire/wire-inputs.ts';
import { isFinalRefusal } from './final-refusal.ts';

/** The message in an event. Once it is deleted, the event isn't sent any more. */
export interface OwedMessage {
  /** Names the check that finds out whether it is deleted. */
  readonly feature: 'channel' | 'dm';
  /** The community or account whose store has the message. */
  readonly place: string;
  readonly rumorId: string;
}

/** An event that some relay has, but not this one. */
export interface OwedEvent {
  readonly event: NostrEvent;
  readonly relay: string;
  readonly message?: OwedMessage | undefined;
  /** It is sent although the account doesn't use the relay, such as the inbox of somebody else. */
  readonly isForeign: boolean;
  /** In milliseconds of the device clock. */
  readonly expiresAt: number;
}

interface Owing extends Pick<OwedEvent, 'event' | 'message'> {
  /** For events that matter for a limited time, and also to relays that the account has just left. */
  readonly expiresAt?: number | undefined;
  /** The relays that the account writes to. */
  readonly ownRelays?: readonly string[] | undefined;
}

/** 30 days. */
const LONGEST_MS = 2_592_000_000;
const PAGE_SIZE = 100;

/** Whether the account or one of its communities uses the relay. At the start of a page, not all are known yet. */
export const isRelayInUse = (url: string, ownRelays: readonly string[] = []): boolean =>
  ownRelays.includes(url) || getWireSpec().subs.some(({ relay }) => relay === url);

/** The keys of a relay's events are sorted by time. */
export const owedRelayPrefix = (account: Pubkey, relay: string): string => `${owedEventsPrefix(account)}${relay} `;
export const newOwedKey = (account: Pubkey, relay: string, eventId: string): string =>
  `${owedRelayPrefix(account, relay)}${String(deviceMs()).padStart(15, '0')} ${eventId}`;

/** Stores the event for each relay until it has accepted it. Those without an answer haven't been asked yet. */
export async function keepOwedEvent(
  account: Pubkey | null,
  { event, expiresAt = Infinity, message, ownRelays }: Owing,
  answers: ReadonlyMap<string, Promise<unknown> | undefined>,
): Promise<void> {
  const { kv } = getLocalDb();
  const open = new Set(answers.keys());
  const keys = new Map<string, string>();
  for (const [relay, answer] of answers) {
    const settle = (isDone: boolean) => {
      if (!isDone) return;
      open.delete(relay);
      const key = keys.get(relay);
      if (key) void kv.delete(key).catch(() => {}); // Sent once more, and the relay recognises it by its id.
    };
    answer?.then(
      () => settle(true),
      (error: unknown) => settle(isFinalRefusal(error)),
    );
  }
  // Most relays answer at about the same time.
  await new Promise<void>(nextTask);
  // The account's data may have been erased meanwhile.
  if (!account || getActivePubkey() !== account) return;
  const expirationMs = Number(event.tags.find(([name]) => name === 'expiration')?.[1] ?? Infinity) * 1000;
  const lastMs = Math.min(deviceMs() + LONGEST_MS, expirationMs - clockOffsetMs(), expiresAt);
  await Promise.all(
    [...open].map((relay) => {
      const key = newOwedKey(account, relay, event.id);
      keys.set(relay, key);
      const isForeign = expiresAt !== Infinity || !isRelayInUse(relay, ownRelays);
      return kv.set(key, { event, message, relay, isForeign, expiresAt: lastMs } satisfies OwedEvent);
    }),
  );
}

/** Removes those of the active account that relays needn't get any more. */
export async function dropOwedEvents(isObsolete: (owed: OwedEvent) => boolean): Promise<void> {
  for await (const page of owedPages()) {
    const obsolete = page.filter(({ value }) => isObsolete(value as OwedEvent));
    await Promise.all(obsolete.map(({ key }) => getLocalDb().kv.delete(key)));
  }
}

/** The event with its signature, if the active account still owes it to a relay. */
export async function findOwedEvent(eventId: string): Promise<NostrEvent | undefined> {
  for await (const page of owedPages()) {
    const owed = page.find(({ key }) => key.endsWith(eventId));
    if (owed) return (owed.value as OwedEvent).event;
  }
  return undefined;
}

/** There can be thousands. */
async function* owedPages(): AsyncGenerator<readonly KvEntry[], void> {
  const prefix = owedEventsPrefix(getActivePubkey() ?? '');
  for (let start = prefix; ;) {
    const page = await getLocalDb().kv.list({ prefix, start }, { limit: PAGE_SIZE });
    yield page;
    if (page.length < PAGE_SIZE) return;
    start = `${page.at(-1)!.key}\0`;
  }
}
