import { BoundedSet } from '#src/core/bounded-set.ts';
import { every, nowSeconds, sleep, steadyMs } from '#src/core/clock.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { INVITE_WRAP_SCOPE } from '#src/core/names/wire-scopes.ts';
import { GIFT_WRAP_KIND } from '#src/core/nostr/kinds.ts';
import { giveWay } from '#src/core/relay/in-slices.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { registerWireHandler } from '#src/core/wire/router.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { unwrapDirectInvite } from '#src/community/protocol/invites/direct-invite.ts';
import { DIRECT_INVITE_KIND } from '#src/community/protocol/kinds.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { readMail } from '#src/community/sync/mail/read-mail.ts';
import { fetchOwnInboxRelays } from '../inbox-relays.ts';
import { addClosedInvites, takeClosedInvites } from './closed-invites.ts';
import {
  noteOpenedWrap,
  readInvitesCursor,
  readInvitesProgress,
  receivedWrapIds,
  saveInvitesCursor,
  saveInvitesProgress,
  storeReceivedInvite,
} from './received-invites.ts';

const FETCH_EVERY_MS = 300_000;
/** Between two reads of a long backlog. */
const PAUSE_MS = 30_000;
const MAX_OPENED = 20_000;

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
        const known = await receivedWrapIds(pubkey, idsOf(fresh));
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
  const ended = new AbortController();
  let isFetching = false;
  const fetchAll = async () => {
    if (isFetching) return;
    isFetching = true;
    // Anyone can send thousands of empty wraps, and real invites may be behind them. Invites that can't be decrypted or
    // stored now are requested again later.
    while (!ended.signal.aborted && (await fetchDirectInvites({ pool, user }, take).catch(() => false))) {
      await sleep(PAUSE_MS, ended.signal);
    }
    isFetching = false;
  };
  const fetch = () => void fetchAll();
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
    ended.abort();
    for (const release of releases) release();
    globalThis.removeEventListener?.('online', fetch);
  };
}

/**
 * Resolves to whether there is more to read. Only advances the cursor if every relay was read to the end and all invites
 * were stored, because anything before it is never requested again.
 */
export async function fetchDirectInvites(
  { pool, user: { pubkey } }: InviteReader,
  take: (wraps: readonly NostrEvent[]) => Promise<void>,
): Promise<boolean> {
  const [since, memo, relays] = await Promise.all([
    readInvitesCursor(pubkey),
    readInvitesProgress(pubkey),
    fetchOwnInboxRelays(pool, pubkey),
  ]);
  const askedMs = steadyMs();
  let newest = 0;
  const outcome = await readMail(pool, {
    relays,
    readers: [pubkey],
    kind: DIRECT_INVITE_KIND,
    purpose: 'invites',
    turn: 'later',
    since,
    memo,
    take: async (wraps) => {
      await take(wraps.filter((wrap) => isInviteFor(wrap, pubkey)));
      for (const { created_at } of wraps) newest = Math.max(newest, created_at);
    },
  });
  await saveInvitesProgress(pubkey, memo);
  if (outcome === 'whole') await saveInvitesCursor(pubkey, { relays, askedMs, isStored: true }, newest);
  return outcome === 'unfinished';
}

/** Decrypts wraps that aren't stored yet. Rejects if the signer isn't available or the device can't store an invite. */
export async function keepDirectInvites({ pubkey, signer }: SignedInUser, wraps: readonly NostrEvent[]): Promise<void> {
  const known = await receivedWrapIds(pubkey, idsOf(wraps));
  for (const wrap of wraps) {
    if (known.has(wrap.id) || isExpired(wrap.tags, nowSeconds())) continue;
    await giveWay();
    const invite = await unwrapDirectInvite(wrap, pubkey, signer);
    if (invite?.rumor.kind === DIRECT_INVITE_KIND) await storeReceivedInvite(pubkey, wrap.id, invite);
    else noteOpenedWrap(pubkey, wrap.id).catch(() => {}); // Otherwise, it is only opened again.
  }
}

const idsOf = (wraps: readonly NostrEvent[]): string[] => wraps.map(({ id }) => id);

const isInviteFor = ({ kind, tags }: NostrEvent, pubkey: string): boolean =>
  kind === GIFT_WRAP_KIND &&
  tags.some(([name, value]) => name === 'p' && value === pubkey) &&
  tags.some(([name, value]) => name === 'k' && value === String(DIRECT_INVITE_KIND));
