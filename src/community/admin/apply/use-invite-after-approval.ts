import { useQuery } from '@tanstack/react-query';
import { nowMs } from '#src/core/clock.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { queryRelaySet, type ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { decryptMemo } from '#src/core/store/memory-caches.ts';
import { parseDirectInviteBundle, unwrapDirectInvite } from '#src/community/protocol/invites/direct-invite.ts';
import type { InviteBundle } from '#src/community/protocol/invites/types.ts';
import { isInviteBundleExpired } from '#src/community/protocol/invites/validate-invite-bundle.ts';
import { DIRECT_INVITE_KIND, STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import { fetchOwnInboxRelays } from '../invites/inbox-relays.ts';
import { joinByBundle } from '../join/join-from-invite.ts';
import { useJoinAccess } from '../join/use-create-and-join.ts';
import { withinTime } from './apply-form.ts';
import type { Decision } from './types.ts';
import { APPLY_QUERIES_KEY } from './use-application.ts';

/** The invite that follows an approval. */
const approvalInviteKey = (communityId: string, applicationId: string) =>
  [...APPLY_QUERIES_KEY, 'invite', communityId, applicationId] as const;

const RETRY_MS = 8_000;
const MAX_WRAPS = 200;

/**
 * Joins with the invite that an approval brings, as soon as it is there. Anybody can send an invite that looks like one to
 * this community, so only that of the member whom the decision names is taken without a question.
 */
export function useInviteAfterApproval(communityId: string, { applicationId, content }: Decision) {
  const access = useJoinAccess();
  const { nostr } = useNostr();
  const { inviter } = content;
  const { data: hasJoined = false, error } = useQuery({
    queryKey: approvalInviteKey(communityId, applicationId),
    queryFn: async ({ signal }) => {
      const invite = await findInvite(nostr, access.user!, { communityId, inviter: inviter!, signal });
      if (invite) await joinByBundle(access, invite);
      return invite !== undefined;
    },
    enabled: access.user !== undefined && inviter !== undefined,
    retry: false,
    gcTime: 0,
    networkMode: 'always',
    refetchInterval: ({ state }) => state.data !== true && RETRY_MS,
  });
  return { hasJoined, ...(error && { failed: error.message }) };
}

interface WantedInvite {
  readonly communityId: string;
  readonly inviter: string;
  readonly signal: AbortSignal;
}

interface OpenedInvite {
  readonly sender: Pubkey;
  readonly bundle: InviteBundle;
  readonly createdAt: number;
}

/** The newest one that still holds. */
export async function findInvite(
  pool: ReadingPool,
  { pubkey, signer }: SignedInUser,
  { communityId, inviter, signal }: WantedInvite,
): Promise<InviteBundle | undefined> {
  const relays = await fetchOwnInboxRelays(pool, pubkey);
  const filter = { kinds: [STREAM_WRAP_KIND], '#p': [pubkey], '#k': [String(DIRECT_INVITE_KIND)], limit: MAX_WRAPS };
  const { events } = await queryRelaySet(pool, relays, [filter], withinTime(signal));
  const invites: OpenedInvite[] = [];
  for (const wrap of events) {
    const key = `invite:${pubkey}:${wrap.id}`;
    if (!decryptMemo.has(key)) {
      const { rumor, sender } = (await unwrapDirectInvite(wrap, pubkey, signer)) ?? {};
      const bundle = rumor && parseDirectInviteBundle(rumor.kind, rumor.content);
      decryptMemo.set(key, bundle ? { sender, bundle, createdAt: rumor.created_at } : null);
    }
    const invite = decryptMemo.get(key) as OpenedInvite | null;
    if (invite?.sender === inviter && invite.bundle.community_id === communityId) invites.push(invite);
  }
  const valid = invites.filter(({ bundle }) => !isInviteBundleExpired(bundle, nowMs()));
  return valid.sort((a, b) => b.createdAt - a.createdAt)[0]?.bundle;
}
