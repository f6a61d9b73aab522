import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { nowMs } from '#src/core/clock.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import type { ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { decryptMemo } from '#src/core/store/memory-caches.ts';
import { isRootVouched } from '#src/community/protocol/fold/root-voucher.ts';
import { parseDirectInviteBundle, unwrapDirectInvite } from '#src/community/protocol/invites/direct-invite.ts';
import type { InviteBundle } from '#src/community/protocol/invites/types.ts';
import { isInviteBundleExpired } from '#src/community/protocol/invites/validate-invite-bundle.ts';
import { DIRECT_INVITE_KIND } from '#src/community/protocol/kinds.ts';
import { communityFromEntry } from '#src/community/sync/list/join-material.ts';
import { readMail } from '#src/community/sync/mail/read-mail.ts';
import { fetchOwnInboxRelays } from '../invites/inbox-relays.ts';
import { entryFromInviteBundle } from '../join/invite-entry.ts';
import { joinByBundle } from '../join/join-from-invite.ts';
import { readInviteEntries } from '../join/pre-join-checks.ts';
import { useJoinAccess } from '../join/use-create-and-join.ts';
import type { Decision } from './types.ts';
import { APPLY_QUERIES_KEY } from './use-application.ts';

/** The invite that follows an approval. */
const approvalInviteKey = (communityId: string, applicationId: string, approvedAt: number, isTrusted: boolean) =>
  [...APPLY_QUERIES_KEY, 'invite', communityId, applicationId, approvedAt, isTrusted] as const;

/** Poll interval, by the result of the last poll. */
const RETRY_MS = { awaited: 8_000, unvouched: 60_000, joined: false } as const;
/** The invite is sent before the decision, and a signer may prompt for each step in between. */
const SENDING_SECS = 600;

/**
 * Joins with the invite that follows an approval, as soon as it arrives. Anyone can send an invite that seems to be for
 * this community, so only one from the member named in the decision is accepted automatically. Former staff can still
 * answer from an old address, so if no authorised member has signed for the keys, the user decides.
 */
export function useInviteAfterApproval(communityId: string, { applicationId, content, createdAt }: Decision) {
  const access = useJoinAccess();
  const { nostr } = useNostr();
  const [isTrusted, setTrusted] = useState(false);
  const { inviter } = content;
  const { data: outcome, error } = useQuery({
    queryKey: approvalInviteKey(communityId, applicationId, createdAt, isTrusted),
    queryFn: async ({ signal }) => {
      const wanted = { communityId, inviter: inviter!, sinceSecs: createdAt - SENDING_SECS, signal };
      const invite = await findInvite(nostr, access.user!, wanted);
      if (!invite) return 'awaited';
      if (!isTrusted && !(await isInviteVouched(nostr, invite))) return 'unvouched';
      await joinByBundle(access, invite);
      return 'joined';
    },
    enabled: access.user !== undefined && inviter !== undefined,
    retry: false,
    gcTime: 0,
    networkMode: 'always',
    refetchInterval: ({ state }) => RETRY_MS[state.data ?? 'awaited'],
  });
  return {
    failed: error?.message,
    /** For users who trust the inviter. Only defined if no one else vouches for the invite. */
    joinAnyway: outcome === 'unvouched' ? () => setTrusted(true) : undefined,
  };
}

/** Whether these are the community's real keys, rather than those of a copy in which an outsider can read along. */
export async function isInviteVouched(pool: Pick<RelayPool, 'relay'>, bundle: InviteBundle): Promise<boolean> {
  const community = communityFromEntry(entryFromInviteBundle(bundle));
  if (!community) return false;
  const { editions, state } = await readInviteEntries(pool, community);
  return isRootVouched(editions, state, community);
}

interface WantedInvite {
  readonly communityId: string;
  readonly inviter: string;
  /** Earlier invites may lead to keys that have changed since. */
  readonly sinceSecs: number;
  readonly signal: AbortSignal;
}

interface OpenedInvite {
  readonly sender: Pubkey;
  readonly bundle: InviteBundle;
  readonly createdAt: number;
}

/** The newest valid invite. Rejects if it may be among those that the signer can't decrypt at the moment. */
export async function findInvite(
  pool: ReadingPool,
  { pubkey, signer }: SignedInUser,
  { communityId, inviter, signal, sinceSecs }: WantedInvite,
): Promise<InviteBundle | undefined> {
  const prefix = `invite:${pubkey}:`;
  let signerFailure: unknown;
  const unwrap = (wrap: NostrEvent) =>
    unwrapDirectInvite(wrap, pubkey, signer).catch((error: unknown) => {
      signerFailure = error;
      throw error;
    });
  const take = async (wraps: readonly NostrEvent[]) => {
    for (const wrap of wraps) {
      if (decryptMemo.has(prefix + wrap.id)) continue;
      const { rumor, sender } = (await unwrap(wrap)) ?? {};
      const bundle = rumor && parseDirectInviteBundle(rumor.kind, rumor.content);
      decryptMemo.set(prefix + wrap.id, bundle ? { sender, bundle, createdAt: rumor.created_at } : null);
    }
  };
  const relays = await fetchOwnInboxRelays(pool, pubkey);
  const mail = { relays, readers: [pubkey], kind: DIRECT_INVITE_KIND, purpose: 'invites', memo: decryptMemo };
  await readMail(pool, { ...mail, signal, take }).catch(() => {}); // The next poll tries again.
  const invites = [...decryptMemo].flatMap(([key, invite]) =>
    invite && key.startsWith(prefix) ? (invite as OpenedInvite) : [],
  );
  const [newest] = invites
    .filter(({ bundle, createdAt, sender }) => {
      const isWanted = sender === inviter && bundle.community_id === communityId && createdAt >= sinceSecs;
      return isWanted && !isInviteBundleExpired(bundle, nowMs());
    })
    .toSorted((a, b) => b.createdAt - a.createdAt);
  if (!newest && signerFailure) throw signerFailure;
  return newest?.bundle;
}
