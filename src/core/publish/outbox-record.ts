import { isAddressableKind, isReplaceableKind } from 'nostr-tools/kinds';
import { steadyMs } from '../clock.ts';
import type { NostrEvent, Rumor } from '../contracts/events.ts';
import type { Pubkey, RelayUrl } from '../contracts/ids.ts';
import { DELETION_KIND } from '../nostr/kinds.ts';
import { editionAddress, newerFirst } from '../relay/newest-editions.ts';
import { isTextList } from '../shapes.ts';

/**
 * A signed event that no relay has yet. It has to be sent to one relay, to every relay of a set, or to those that the
 * account writes to at that time.
 */
export interface OutboxRecord {
  readonly id: string;
  readonly event: NostrEvent;
  /** Only this account sends it. Absent in records of older versions. */
  readonly account?: Pubkey | undefined;
  readonly relay?: string;
  /** Never empty, and never set together with `relay`. */
  readonly relays?: readonly RelayUrl[];
  /** Only in records of older versions: some relay has it, but not these. */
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

/**
 * The first attempt after opening the page doesn't wait, because many visits are shorter than the delay. A next attempt
 * further away than the longest delay was set by a clock that ran ahead, so it is due.
 */
export const isDue = ({ attempts, nextAttemptAt = 0 }: OutboxRecord, nowMs: number): boolean =>
  nextAttemptAt <= nowMs ||
  nextAttemptAt - retryDelayMs(attempts) < nowMs - steadyMs() ||
  nextAttemptAt > nowMs + retryDelayMs(MAX_DELAY_EXPONENT);

export const hasSignature = ({ sig }: Partial<NostrEvent>): boolean => typeof sig === 'string' && sig !== '';

export const isReplaceableOrAddressableKind = (kind: number): boolean =>
  isReplaceableKind(kind) || isAddressableKind(kind);

/** Equal for all editions of an event with the same kind of target. Only the newest of them is sent. */
export function outboxSupersedeKey(event: Rumor, relay?: string, relays?: readonly string[]): string | undefined {
  const address = editionAddress(event);
  return address && `${relay ?? (relays ? '@explicit' : '*')}:${address}`;
}

/** Whether a relay that gets `event` doesn't need `former`, because it is an older edition or deleted by `event`. */
export function isObsoleteAfter(event: Rumor, former: Rumor): boolean {
  const address = editionAddress(former);
  if (event.kind !== DELETION_KIND) {
    return address !== undefined && address === editionAddress(event) && newerFirst(event, former) < 0;
  }
  const names = ([name, value]: readonly string[]) =>
    name === 'a' ? value === address && former.created_at <= event.created_at : name === 'e' && value === former.id;
  return event.pubkey === former.pubkey && event.tags.some(names);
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
