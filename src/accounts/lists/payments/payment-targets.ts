// How a user can be paid: one address or name per payment method, published for everyone (kind 10133).
import type { PaymentType } from '#src/core/config/app-config.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { queryRelaySet } from '#src/core/relay/relay-set-query.ts';
import { republishEvent } from '#src/core/publish/publish-event.ts';
import { changeList, evenIfQueued } from '../own/change-list.ts';
import { pickNewestReplaceable, queryStoreByAuthor } from '../own/editions.ts';
import { tagsWithout } from '../own/list-tags.ts';
import type { ListAccess } from '../own/read-list.ts';
import { PAYMENT_TARGET_TYPES } from './payment-types.ts';
import { isSilentPaymentAddressLike } from './silent-payment-address.ts';

const PAYMENT_TARGETS_KIND = 10_133;

const ALT_TEXT = 'Payment targets';
/** Outdated payment data could send money to the wrong address, so slower relays get some time as well. */
const GRACE_MS = 2_000;

const UNCONFIRMED = {
  id: 'usePaymentTargets.unconfirmed',
  defaultMessage: 'Could not confirm your current payment methods; no changes were published',
};

export interface PaymentTarget {
  readonly type: PaymentType;
  /** The address, or the user's name with that service. */
  readonly authority: string;
}

export function parsePaymentTargets(event: Pick<Rumor, 'kind' | 'tags'> | undefined): PaymentTarget[] {
  if (event?.kind !== PAYMENT_TARGETS_KIND) return [];
  return firstOfEachType(
    event.tags.flatMap(([name, type = '', authority = '']) =>
      name === 'payto' ? [{ type: normalizeType(type), authority }] : [],
    ),
  );
}

export const paymentTargetTags = (targets: readonly PaymentTarget[]): string[][] =>
  firstOfEachType(targets).map(({ type, authority }) => ['payto', type, authority]);

export const bitcoinTarget = (targets: readonly PaymentTarget[]) => targets.find(({ type }) => type === 'bitcoin');
export const lightningTarget = (targets: readonly PaymentTarget[]) => targets.find(({ type }) => type === 'lightning');

export const isSilentPaymentTarget = (authority: string): boolean => isSilentPaymentAddressLike(authority.trim());

export interface PublishedTargets {
  readonly targets: readonly PaymentTarget[];
  /** Why the user's Bitcoin address may be missing: it is invalid, or no relay has answered. */
  readonly lacksBitcoin?: 'unusable' | 'unread' | undefined;
}

export const fetchPaymentTargets = async (
  ...read: Parameters<typeof readPaymentTargets>
): Promise<readonly PaymentTarget[]> => (await readPaymentTargets(...read)).targets;

export async function readPaymentTargets(
  pool: Pick<RelayPool, 'query' | 'relay' | 'routeOf'>,
  store: Promise<EventStore>,
  pubkey: string,
  signal?: AbortSignal,
): Promise<PublishedTargets> {
  const filters = [{ kinds: [PAYMENT_TARGETS_KIND], authors: [pubkey], limit: 1 }];
  const [{ answered, events }, stored] = await Promise.all([
    queryRelaySet(pool, pool.routeOf(filters), filters, signal, { graceMs: GRACE_MS }),
    queryStoreByAuthor(store, pubkey, [PAYMENT_TARGETS_KIND], signal),
  ]);
  const newest = pickNewestReplaceable<Rumor>([...events, ...stored.events], pubkey, PAYMENT_TARGETS_KIND);
  const targets = parsePaymentTargets(newest);
  if (bitcoinTarget(targets)) return { targets };
  const isNamed = newest?.tags.some(([name, type = '']) => name === 'payto' && normalizeType(type) === 'bitcoin');
  return { targets, lacksBitcoin: isNamed ? 'unusable' : newest || answered.length > 0 ? undefined : 'unread' };
}

/**
 * Only changes the payment methods that differ between `targets` and `seen`, which is what the user was shown. Others may
 * come from other apps, from another device, or from relays that were silent before.
 */
export async function publishPaymentTargets(
  access: ListAccess,
  targets: readonly PaymentTarget[],
  seen: readonly PaymentTarget[],
): Promise<NostrEvent> {
  const change = changeList(access, {
    kind: PAYMENT_TARGETS_KIND,
    unconfirmed: UNCONFIRMED,
    edit: ({ newest }) => {
      const others = tagsWithout(newest, 'alt').filter(([name, type = '']) => name !== 'payto' || !methodOf(type));
      // Targets that the user hasn't changed may have been changed on another device since they were shown.
      const isIn = (list: readonly PaymentTarget[], { authority, type }: PaymentTarget) =>
        list.some((target) => target.type === type && target.authority === authority);
      const chosen = newest ? targets.filter((target) => !isIn(seen, target)) : targets;
      const changed = [...chosen, ...seen.filter((target) => !isIn(targets, target))];
      const kept = parsePaymentTargets(newest).filter(({ type }) => !changed.some((target) => target.type === type));
      return {
        tags: [...paymentTargetTags([...chosen, ...kept]), ...others, ['alt', ALT_TEXT]],
        content: newest?.content ?? '',
      };
    },
  });
  const event = await evenIfQueued(change);
  // People who want to pay may use other relays than the account's own.
  republishEvent(access, { event }).catch(() => {});
  return event;
}

const normalizeType = (type: string): string => type.trim().toLowerCase();
const methodOf = (type: string) => PAYMENT_TARGET_TYPES.find((method) => method.type === normalizeType(type));

/** The first valid one per type, in display order. */
const firstOfEachType = (
  candidates: readonly { readonly type: string; readonly authority: string }[],
): PaymentTarget[] =>
  PAYMENT_TARGET_TYPES.flatMap(({ type, validate }) => {
    const target = candidates.find((candidate) => candidate.type === type && validate(candidate.authority));
    return target ? [{ type, authority: target.authority.trim() }] : [];
  });
