import { equalBytes } from '@noble/curves/utils.js';
import type { QueryClient } from '@tanstack/react-query';
import { nowMs } from '#src/core/clock.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import { parseCommunityId } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { COMMUNITY_LISTS_KEY, communityListKey } from '#src/core/names/query-keys.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { InviteError } from '#src/community/protocol/invites/invite-error.ts';
import type { InviteBundle, ParsedInviteLink } from '#src/community/protocol/invites/types.ts';
import { readDissolvedAt } from '#src/community/sync/control/dissolution.ts';
import { communityFromEntry } from '#src/community/sync/list/join-material.ts';
import { liveCommunityEntries } from '#src/community/sync/list/live-entries.ts';
import { getPendingJoin } from '#src/community/sync/list/pending-joins.ts';
import type {
  CommunityList,
  CommunityListAction,
  CommunityListEntry,
  CommunityListQueryData,
} from '#src/community/sync/list/types.ts';
import { wasLeftBehind } from '#src/community/sync/rekey/was-left-behind.ts';
import { savePendingGuestbookJoin } from '../guestbook/pending-guestbook-joins.ts';
import { publishGuestbookJoin } from '../guestbook/publish-guestbook-join.ts';
import { entryFromInviteBundle, inviteRefOf } from './invite-entry.ts';
import { DissolvedCommunityError, UnusableRelaysError } from './join-errors.ts';
import { openInvite } from './open-invite.ts';
import {
  checkNotBanned,
  checkNotBlocked,
  checkNotDissolved,
  checkVouched,
  type InviteEntries,
  readInviteEntries,
} from './pre-join-checks.ts';
import { relayUsabilityProblem } from './relay-usability.ts';

const TEXTS = messageDescriptorMap({
  signInToJoin: {
    id: 'useCommunityActions.signInToJoin',
    defaultMessage: 'Sign in to join an encrypted community.',
  },
  wrongInvite: {
    id: 'ostrelJoin.wrongInvite',
    defaultMessage: 'This invitation belongs to another community. Please contact an administrator.',
  },
});

/** What joining a community needs. */
export interface JoinAccess {
  readonly pool: Pick<RelayPool, 'relay' | 'group' | 'asGuest'>;
  readonly user: SignedInUser | undefined;
  readonly queryClient: QueryClient;
  /** Queried if a link names no relays. */
  readonly fallbackRelays: readonly string[];
  /** Changes the community list and publishes it. */
  readonly changeList: (action: CommunityListAction) => Promise<CommunityList>;
}

export interface JoinResult {
  readonly communityId: string;
  readonly name: string;
}

export interface JoinOptions {
  readonly invite: ParsedInviteLink;
  /** Id of the pending join, if this is a retry. */
  readonly pendingId?: string;
  readonly expectedCommunityId?: string | undefined;
  /** Whether the user has confirmed that they trust the link's creator. */
  readonly isTrusted?: boolean | undefined;
  /** Control entries just read with the invite's keys, so that they needn't be read again. */
  readonly entries?: InviteEntries | undefined;
}

export function requireUser(user: SignedInUser | undefined): SignedInUser {
  if (!user) throw new Error(translate(TEXTS.signInToJoin));
  return user;
}

export function requireUsableRelays({ relays }: InviteBundle): void {
  const problem = relayUsabilityProblem(relays);
  if (problem !== null) throw new UnusableRelaysError(problem);
}

/**
 * The list entry of a new member. The list counts the later of a join and a leave. The device that left may have had a
 * fast clock, so a new join is dated after that.
 */
export function entryOfNewcomer(
  { queryClient, user }: JoinAccess,
  bundle: InviteBundle,
  invite?: ParsedInviteLink,
): CommunityListEntry {
  const entry = entryFromInviteBundle(bundle, { inviteRef: invite && inviteRefOf(invite) });
  const known = user && queryClient.getQueryData<CommunityListQueryData>(communityListKey(user.pubkey));
  const left = known?.list.tombstones.find(({ community_id }) => community_id === entry.community_id);
  return left ? { ...entry, added_at: Math.max(entry.added_at, left.removed_at + 1) } : entry;
}

/**
 * Joins with a link: opens it, checks the community and updates the published list. The guestbook entry follows without
 * being awaited.
 */
export async function joinFromInvite(
  access: JoinAccess,
  { expectedCommunityId, ...options }: JoinOptions,
): Promise<JoinResult> {
  requireUser(access.user);
  // The links of a dissolved community are invalid too. That error would sound as if others could still join.
  const expected = parseCommunityId(expectedCommunityId);
  if (expected && (await readDissolvedAt(expected)) !== undefined) throw new DissolvedCommunityError();
  const bundle = await openInviteInto(access, options.invite, expectedCommunityId);
  return joinByBundle(access, bundle, options);
}

/** The creator of a link can redirect it to another community at any time. Without `communityId`, any is accepted. */
export async function openInviteInto(
  { fallbackRelays, pool }: Pick<JoinAccess, 'fallbackRelays' | 'pool'>,
  invite: ParsedInviteLink,
  communityId: string | undefined,
): Promise<InviteBundle> {
  const bundle = await openInvite(pool, invite, fallbackRelays);
  if (communityId !== undefined && communityId !== bundle.community_id) throw new Error(translate(TEXTS.wrongInvite));
  return bundle;
}

/** The second half of `joinFromInvite`, for callers that already have the invite's bundle. */
export async function joinByBundle(
  access: JoinAccess,
  bundle: InviteBundle,
  { entries: known, invite, isTrusted = false, pendingId }: Partial<JoinOptions> = {},
): Promise<JoinResult> {
  const { pool, queryClient } = access;
  const user = requireUser(access.user);
  const communityId = bundle.community_id;
  await checkNotBlocked(pool, communityId);
  requireUsableRelays(bundle);
  await checkNotDissolved(pool, bundle);
  const entry = entryOfNewcomer(access, bundle, invite);
  const community = communityFromEntry(entry);
  // In the list, it would be a community that never opens.
  if (!community) throw new InviteError('bad-bundle', "bundle's keys are no keys");
  // The link may have received other keys since.
  const isKnown = known && equalBytes(known.root, community.root);
  const entries = isKnown ? known : await readInviteEntries(pool, community);
  checkNotBanned(entries, user.pubkey);

  const result = { communityId, name: bundle.name };
  const pendingJoin = () => pendingId && getPendingJoin(user.pubkey, pendingId);
  const accepted = pendingJoin();
  if (pendingId && !accepted) return result; // Already joined or cancelled by another path.
  const isAccepted = isTrusted || (accepted && accepted.current.community_root === bundle.community_root);
  // Direct invites don't need this check, because the user knows who sent them.
  if (invite && !isAccepted) checkVouched(invite, community, entries);
  const addedAt = accepted ? accepted.added_at : entry.added_at;
  const joined = await addToList(access, user, { ...entry, added_at: addedAt }, pendingId !== undefined);
  void queryClient.invalidateQueries({ queryKey: COMMUNITY_LISTS_KEY });
  if (!joined || (pendingId && !pendingJoin())) return result;

  const { creator_npub: creator, label } = bundle;
  savePendingGuestbookJoin({
    viewer: user.pubkey,
    communityIdHex: community.idHex,
    ms: Math.min(addedAt, nowMs()),
    ...(creator && { attribution: { creator, ...(label && { label }) } }),
  });
  void publishGuestbookJoin(pool, communityFromEntry(joined) ?? community, user.signer, user.pubkey);
  return result;
}

/**
 * Adds the community and resolves to its list entry, or to `undefined` if it was left. Existing members keep their
 * keys: anyone can create a link with their own keys, and could then read what a member writes.
 */
async function addToList(
  { changeList, pool }: JoinAccess,
  user: SignedInUser,
  entry: CommunityListEntry,
  replay: boolean,
): Promise<CommunityListEntry | undefined> {
  const find = (list: CommunityList) =>
    liveCommunityEntries(list).find(({ community_id }) => community_id === entry.community_id);
  const held = find(await changeList({ type: 'add', entry, replay, keepsKeys: true }));
  const isSameRoot = held?.current.community_root === entry.current.community_root;
  if (!held || isSameRoot || !(await wasLeftBehind(pool, user, held))) return held;
  return find(await changeList({ type: 'add', entry }));
}
