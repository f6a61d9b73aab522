import { BoundedSet } from '#src/core/bounded-set.ts';
import { every, nowSeconds } from '#src/core/clock.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { INVITE_WRAP_SCOPE } from '#src/core/names/wire-scopes.ts';
import { GIFT_WRAP_KIND } from '#src/core/nostr/kinds.ts';
import { queryRelaySet } from '#src/core/relay/relay-set-query.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { registerWireHandler } from '#src/core/wire/router.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { unwrapDirectInvite } from '#src/community/protocol/invites/direct-invite.ts';
import { DIRECT_INVITE_KIND } from '#src/community/protocol/kinds.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { fetchOwnInboxRelays } from '../inbox-relays.ts';
import { addClosedInvites, takeClosedInvites } from './closed-invites.ts';
import { readInvitesCursor, receivedWrapIds, saveInvitesCursor, storeReceivedInvite } from './received-invites.ts';

const FETCH_EVERY_MS = 300_000;
const RELAY_TIMEOUT_MS = 8_000;
const MAX_WRAPS = 200;
const MAX_OPENED = 4_096;

/** The account whose invites are fetched, and the pool to fetch them from. */
export interface InviteReader {
  readonly pool: Pick<RelayPool, 'query' | 'relay'>;
  readonly user: SignedInUser;
}

/**
 * Receives invites as they arrive and regularly checks for missed ones. The account's signer decrypts each; until the
 * user has allowed that, they are only counted.
 */
export function watchDirectInvites({ pool, user }: InviteReader, mayOpen = true): Release {
  const { pubkey } = user;
  /** All relays send the same wraps, and one that can't be decrypted now won't be in five minutes. */
  const opened = new BoundedSet<string>(MAX_OPENED);
  const take = (wraps: readonly NostrEvent[]) =>
    runSerialByKey(`invites:${pubkey}`, async () => {
      const fresh = wraps.filter(({ id }) => !opened.has(id));
      if (fresh.length === 0) return;
      if (!mayOpen) {
        const known = await receivedWrapIds(pubkey);
        addClosedInvites(fresh.filter(({ id, tags }) => !known.has(id) && !isExpired(tags, nowSeconds())));
        throw new Error('Nobody may open them yet');
      }
      try {
        await keepDirectInvites(user, fresh);
        for (const { id } of fresh) opened.add(id);
      } finally {
        // Some may have been stored before an error. Also needed if another tab stored them, because this one wasn't
        // notified.
        announceWireScopes([INVITE_WRAP_SCOPE]);
      }
    });
  // Invites that can't be decrypted or stored now are requested again later.
  const fetch = () => void fetchDirectInvites({ pool, user }, take).catch(() => {});
  const releases = [
    registerWireHandler('invites', {
      accepts: (event) => isInviteFor(event, pubkey),
      async take(wraps) {
        // Not awaited: a remote signer may take minutes, and the relay shouldn't wait for it.
        take(wraps).catch(() => {});
        return {};
      },
    }),
    every(FETCH_EVERY_MS, () => globalThis.document?.visibilityState !== 'hidden' && fetch()),
  ];
  globalThis.addEventListener?.('online', fetch);
  fetch();
  if (mayOpen) take(takeClosedInvites()).catch(() => {});
  return () => {
    for (const release of releases) release();
    globalThis.removeEventListener?.('online', fetch);
  };
}

/**
 * Only advances the cursor if every relay has answered and all invites were stored, because anything before it is never
 * requested again.
 */
export async function fetchDirectInvites(
  { pool, user: { pubkey } }: InviteReader,
  take: (wraps: readonly NostrEvent[]) => Promise<void>,
): Promise<void> {
  const [since, relays] = await Promise.all([readInvitesCursor(pubkey), fetchOwnInboxRelays(pool, pubkey)]);
  const filter = {
    kinds: [GIFT_WRAP_KIND],
    '#p': [pubkey],
    '#k': [String(DIRECT_INVITE_KIND)],
    limit: MAX_WRAPS,
    ...(since > 0 && { since }),
  };
  const options = { turn: 'later', timeoutMs: RELAY_TIMEOUT_MS } as const;
  const { answered, events } = await queryRelaySet(pool, relays, [filter], undefined, options);
  await take(events.filter((event) => isInviteFor(event, pubkey)));
  if (answered.length < relays.length) return;
  await saveInvitesCursor(pubkey, Math.max(0, ...events.map(({ created_at }) => created_at)));
}

/** Decrypts wraps that aren't stored yet. Rejects if the signer isn't available or the device can't store an invite. */
export async function keepDirectInvites({ pubkey, signer }: SignedInUser, wraps: readonly NostrEvent[]): Promise<void> {
  const known = await receivedWrapIds(pubkey);
  for (const wrap of wraps) {
    if (known.has(wrap.id) || isExpired(wrap.tags, nowSeconds())) continue;
    const invite = await unwrapDirectInvite(wrap, pubkey, signer);
    if (invite?.rumor.kind === DIRECT_INVITE_KIND) await storeReceivedInvite(pubkey, wrap.id, invite);
  }
}

const isInviteFor = ({ kind, tags }: NostrEvent, pubkey: string): boolean =>
  kind === GIFT_WRAP_KIND &&
  tags.some(([name, value]) => name === 'p' && value === pubkey) &&
  tags.some(([name, value]) => name === 'k' && value === String(DIRECT_INVITE_KIND));
