import { isAddressableKind, isReplaceableKind } from 'nostr-tools/kinds';
import type { NostrEvent, Rumor } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import { editionAddress } from '../relay/newest-editions.ts';
import { isTextList } from '../shapes.ts';

/**
 * A signed event that still has to be sent: to one relay, to every relay of a set, or to any relay that the pool
 * publishes to.
 */
export interface OutboxRecord {
  readonly id: string;
  readonly event: NostrEvent;
  readonly relay?: string;
  /** The relays that haven't accepted it yet. Never empty, and never set together with `relay`. */
  readonly relays?: readonly RelayUrl[];
  /** At least one relay has it, so it survives the loss of this device. */
  readonly isTaken?: boolean;
  /** All times are in milliseconds of the device clock. */
  readonly enqueuedAt: number;
  readonly attempts: number;
  /** After this time it is dropped unsent. */
  readonly expiresAt?: number;
  readonly nextAttemptAt?: number;
  readonly lastError?: string;
  /** The first of the latest refusals, none of which passes by itself. */
  readonly refusedAt?: number;
}

const MAX_DELAY_EXPONENT = 8;

export const retryDelayMs = (failures: number): number => 2 ** Math.min(failures, MAX_DELAY_EXPONENT) * 1000;

/** A next attempt further away than the longest delay was set by a clock that ran ahead, so it is due. */
export const isDue = ({ nextAttemptAt = 0 }: OutboxRecord, nowMs: number): boolean =>
  nextAttemptAt <= nowMs || nextAttemptAt > nowMs + retryDelayMs(MAX_DELAY_EXPONENT);

export const hasSignature = ({ sig }: Partial<NostrEvent>): boolean => typeof sig === 'string' && sig !== '';

export const isReplaceableOrAddressableKind = (kind: number): boolean =>
  isReplaceableKind(kind) || isAddressableKind(kind);

/** Equal for all editions of an event with the same kind of target. Only the newest of them is sent. */
export function outboxSupersedeKey(event: Rumor, relay?: string, relays?: readonly string[]): string | undefined {
  const address = editionAddress(event);
  return address && `${relay ?? (relays ? '@explicit' : '*')}:${address}`;
}

export function isOutboxRecord(value: unknown): value is OutboxRecord {
  const { id, event, relay, relays } = asFields<OutboxRecord>(value);
  const { id: eventId, pubkey, kind, tags, sig } = asFields<NostrEvent>(event);
  return (
    isFilledText(id) &&
    typeof eventId === 'string' &&
    typeof pubkey === 'string' &&
    typeof kind === 'number' &&
    Array.isArray(tags) &&
    isFilledText(sig) &&
    (relays === undefined || (relay === undefined && isFilledTextList(relays)))
  );
}

const asFields = <Type>(value: unknown): { readonly [Key in keyof Type]?: unknown } =>
  typeof value === 'object' && value !== null ? value : {};
const isFilledText = (value: unknown): boolean => typeof value === 'string' && value !== '';
const isFilledTextList = (value: unknown): boolean => isTextList(value) && value.length > 0;
