import { useQuery } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { shareWebOrigin } from '#src/core/config/web-origin.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { parseInviteLink, rebaseInviteUrl } from '#src/community/protocol/invites/invite-link.ts';
import type { CreatorInviteList, InviteLinkEntry } from '#src/community/protocol/invites/types.ts';
import type { Community, ControlState, Hex64 } from '#src/community/protocol/types.ts';
import { useListAccess } from '#src/community/sync/list/use-list-access.ts';
import { openInvite } from '../join/open-invite.ts';
import { creatorInviteListKey, readInviteCopy } from './creator-invite-copy.ts';
import { readCreatorInviteList } from './creator-invite-list.ts';

/** The root epochs that the account's links to a community lead to, by token. */
const inviteEpochsKey = (communityId: string | null, rootEpoch: string, tokens: readonly string[]) =>
  ['tavrine', 'invite-epochs', communityId, rootEpoch, tokens.toSorted().join()] as const;

const STALE_MS = 60_000;

/** All links that the account has created, with their secrets. */
export function useCreatorInviteList() {
  const { user } = useCurrentUser();
  const openAccess = useListAccess();
  return useQuery({
    queryKey: creatorInviteListKey(user?.pubkey),
    queryFn: async ({ client, queryKey, signal }) => {
      const access = await openAccess();
      // Shows the device's copy first. It is usually complete, and relays may be slow.
      const { list } = await readInviteCopy(access.user.pubkey).catch(() => ({ list: undefined }));
      if (list?.entries.length) client.setQueryData<CreatorInviteList>(queryKey, (shown) => shown ?? list);
      return readCreatorInviteList(access, signal);
    },
    enabled: user?.signer.nip44 !== undefined,
    staleTime: STALE_MS,
  });
}

/** The account's links to this community, with a public origin. */
export function useOwnInviteLinks(community: Community | undefined): readonly InviteLinkEntry[] {
  const { data } = useCreatorInviteList();
  return (data?.entries ?? [])
    .filter(({ community_id }) => community_id === community?.idHex)
    .map((entry) => ({ ...entry, url: rebaseInviteUrl(shareWebOrigin(), entry.url) }));
}

/**
 * The root epoch that each of the account's links leads to, by token. A link behind the community's current epoch is
 * outdated.
 */
export function useInviteEpochs(community: Community | undefined) {
  const { nostr } = useNostr();
  const links = useOwnInviteLinks(community);
  const tokens = links.map(({ token }) => token);
  return useQuery({
    queryKey: inviteEpochsKey(community?.idHex ?? null, String(community?.rootEpoch ?? ''), tokens),
    queryFn: async (): Promise<ReadonlyMap<string, number>> => {
      const epochs = links.map(async ({ token, url }) => {
        const bundle = await openInvite(nostr, parseInviteLink(url)!, community?.relays ?? []);
        return [token, bundle.root_epoch] as const;
      });
      const settled = await Promise.allSettled(epochs);
      return new Map(settled.flatMap((epoch) => (epoch.status === 'fulfilled' ? [epoch.value] : [])));
    },
    enabled: community !== undefined && links.length > 0,
    staleTime: STALE_MS,
  });
}

export interface PresentInviteLinks {
  /** Links that lead to the community's current keys or whose epoch isn't known. */
  readonly liveLinks: readonly InviteLinkEntry[];
  /**
   * Finds the newest link that is certain to be current, hasn't expired, and names a relay that the community still
   * uses. `among`: restricts the search to links with these signers.
   */
  readonly findLink: (among?: readonly Hex64[]) => Promise<string | undefined>;
}

/** The links that the account can share without creating a new one. */
export function usePresentInviteLinks(community: Community | undefined): PresentInviteLinks {
  const links = useOwnInviteLinks(community);
  const { data: epochs, refetch: readEpochs } = useInviteEpochs(community);
  const current = Number(community?.rootEpoch ?? 0n);
  const isOffered = (url: string, among: readonly Hex64[] | undefined) => {
    const { bootstrapRelays = [], linkSigner } = parseInviteLink(url) ?? {};
    const isReachable = normalizeRelayList(bootstrapRelays).some((relay) => community?.relays.includes(relay));
    return isReachable && (!among || (linkSigner !== undefined && among.includes(linkSigner)));
  };
  const findLink = async (among?: readonly Hex64[]) => {
    const served = links.length > 0 ? (epochs ?? (await readEpochs()).data) : undefined;
    const now = nowSeconds();
    return links
      .filter(({ url }) => isOffered(url, among))
      .filter(({ expires_at: end, token }) => (end === undefined || end > now) && served?.get(token) === current)
      .toSorted((a, b) => b.created_at - a.created_at)[0]?.url;
  };
  return { liveLinks: links.filter(({ token }) => (epochs?.get(token) ?? current) === current), findLink };
}

/** Whether revoking the links with these signers would close the community to strangers. */
export const closesCommunity = (
  { liveInviteLinks }: Pick<ControlState, 'liveInviteLinks'>,
  revoked: readonly (Hex64 | undefined)[],
): boolean => liveInviteLinks.size > 0 && [...liveInviteLinks].every((signer) => revoked.includes(signer));
