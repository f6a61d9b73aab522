import { deviceMs } from '../clock.ts';
import { getActivePubkey } from '../config/active-account.ts';
import type { NostrEvent } from '../contracts/events.ts';
import type { Pubkey } from '../contracts/ids.ts';
import { owedEventsPrefix } from '../names/kv-prefixes.ts';
import type { Release } from '../contracts/release.ts';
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

type WasDeleted = (message: OwedMessage) => Promise<boolean>;

const deletionChecks = new Map<OwedMessage['feature'], WasDeleted>();

export function registerDeletionCheck(feature: OwedMessage['feature'], check: WasDeleted): Release {
  deletionChecks.set(feature, check);
  return () => {
    if (deletionChecks.get(feature) === check) deletionChecks.delete(feature);
  };
}

export const deletionCheckOf = ({ feature }: OwedMessage): WasDeleted | undefined => deletionChecks.get(feature);

/** An event that some relay has, but not this one. */
export interface OwedEvent {
  readonly event: NostrEvent;
  readonly relay: string;
  readonly message?: OwedMessage | undefined;
  /** Neither the account nor its communities used this relay, such as the inbox of somebody else. */
  readonly isForeign: boolean;
  /** In milliseconds of the device clock. */
  readonly expiresAt: number;
}

/** 30 days. */
const LONGEST_MS = 2_592_000_000;

/** Whether the account or one of its communities uses the relay. */
export const isRelayInUse = (url: string): boolean => getWireSpec().subs.some(({ relay }) => relay === url);

/** The keys of a relay's events are sorted by time. */
export const owedRelayPrefix = (account: Pubkey, relay: string): string => `${owedEventsPrefix(account)}${relay} `;
export const newOwedKey = (account: Pubkey, relay: string, eventId: string): string =>
  `${owedRelayPrefix(account, relay)}${String(deviceMs()).padStart(15, '0')} ${eventId}`;

/** Stores the event for each relay that hasn't accepted it, until the relay does. */
export async function keepOwedEvent(
  account: Pubkey | null,
  { event, message }: Pick<OwedEvent, 'event' | 'message'>,
  relays: readonly string[],
  answers: readonly Promise<unknown>[],
): Promise<void> {
  const { kv } = getLocalDb();
  const open = new Set(relays);
  const keys = new Map<string, string>();
  for (const [index, relay] of relays.entries()) {
    const settle = (isDone: boolean) => {
      if (!isDone) return;
      open.delete(relay);
      const key = keys.get(relay);
      if (key) void kv.delete(key).catch(() => {}); // Sent once more, and the relay recognises it by its id.
    };
    answers[index]!.then(
      () => settle(true),
      (error: unknown) => settle(isFinalRefusal(error)),
    );
  }
  // Most relays answer at about the same time.
  await new Promise<void>(nextTask);
  // The account's data may have been erased meanwhile.
  if (!account || getActivePubkey() !== account) return;
  const expiration = Number(event.tags.find(([name]) => name === 'expiration')?.[1] ?? Infinity) * 1000;
  const expiresAt = Math.min(deviceMs() + LONGEST_MS, expiration);
  await Promise.all(
    [...open].map((relay) => {
      const key = newOwedKey(account, relay, event.id);
      keys.set(relay, key);
      return kv.set(key, { event, message, relay, isForeign: !isRelayInUse(relay), expiresAt } satisfies OwedEvent);
    }),
  );
}
