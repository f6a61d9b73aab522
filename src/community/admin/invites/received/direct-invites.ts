// Determines the current invitations from all invites that an account has received.
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { bundleOffersNewChannels, heldKeyState } from '#src/community/protocol/invites/channels-in-bundle.ts';
import { isCommunityExcluded, liveCommunityEntries } from '#src/community/sync/list/live-entries.ts';
import type { CommunityList } from '#src/community/sync/list/types.ts';
import type { ReceivedInvite } from './received-invites.ts';

export interface DirectInvite extends ReceivedInvite {
  readonly communityId: CommunityId;
  readonly name: string;
  /** Whether the account is already a member and the invite has keys of channels that it can't read yet. */
  readonly catchUp: boolean;
  /** Whether the sender is unknown to the account. */
  readonly isRequest: boolean;
}

/** The facts about the recipient that determine what an invite means. */
export interface InvitedAccount {
  readonly isKnownSender: (pubkey: Pubkey) => boolean;
  readonly mutedSenders: ReadonlySet<string>;
  /** Whether it joined the community with outdated keys. */
  readonly isStranded?: boolean;
}

export interface InviteInboxItem {
  readonly invite: DirectInvite;
  readonly unread: boolean;
}

export interface InviteInbox {
  readonly items: readonly InviteInboxItem[];
  /** From unknown senders. */
  readonly requests: readonly InviteInboxItem[];
  /** Number of unread items, without requests. */
  readonly unreadCount: number;
  readonly catchUps: readonly DirectInvite[];
}

/**
 * Leaves out communities that were joined, or declined after the invite arrived. Keeps the newest invite for each
 * community, but one from a stranger never replaces one from a known user.
 */
export function foldDirectInvites(
  received: readonly ReceivedInvite[],
  list: CommunityList,
  { isKnownSender, isStranded = false, mutedSenders }: InvitedAccount,
): DirectInvite[] {
  const held = new Map(liveCommunityEntries(list).map((entry) => [entry.community_id, entry]));
  const removedMs = new Map(list.tombstones.map(({ community_id, removed_at }) => [community_id, removed_at]));
  const chosen = new Map<string, DirectInvite>();
  for (const invite of received) {
    const { bundle, receivedAt } = invite;
    const communityId = bundle.community_id as CommunityId;
    if ((removedMs.get(communityId) ?? -1) >= receivedAt * 1000) continue;
    const entry = held.get(communityId);
    const catchUp = entry !== undefined && bundleOffersNewChannels(heldKeyState(entry), bundle);
    // A member who was left out when the community got new keys is still in the list, but needs the invite.
    const isLost =
      entry &&
      (isStranded || isCommunityExcluded(entry)) &&
      bundle.root_epoch > entry.current.root_epoch &&
      receivedAt * 1000 > (entry.refused_at ?? -1);
    if (entry && !catchUp && !isLost) continue;
    // Offered channel keys are judged by their sender's permissions, regardless of blocks.
    if (!catchUp && mutedSenders.has(invite.sender)) continue;
    const isRequest = !catchUp && !isKnownSender(invite.sender);
    const name = catchUp ? catchUpName(invite) : communityId;
    const known = chosen.get(name);
    if (!known || (known.isRequest === isRequest ? isNewer(invite, known) : known.isRequest)) {
      chosen.set(name, { ...invite, communityId, name: bundle.name, catchUp, isRequest });
    }
  }
  return [...chosen.values()].toSorted((a, b) => (isNewer(a, b) ? -1 : 1));
}

export interface InboxRules {
  /** When the user last viewed the invites, in seconds. */
  readonly lastReadSecs: number;
  /** Whether the user has to decide about these keys. */
  readonly showCatchUp: (wrapId: string) => boolean;
}

export function groupInviteInbox(invites: readonly DirectInvite[], rules: InboxRules): InviteInbox {
  const { lastReadSecs, showCatchUp } = rules;
  const entriesOf = (isMeant: (invite: DirectInvite) => boolean): InviteInboxItem[] =>
    invites.filter(isMeant).map((invite) => ({ invite, unread: invite.receivedAt > lastReadSecs }));
  const items = entriesOf(({ catchUp, isRequest, wrapId }) => (catchUp ? showCatchUp(wrapId) : !isRequest));
  return {
    items,
    requests: entriesOf(({ isRequest }) => isRequest),
    unreadCount: items.filter(({ unread }) => unread).length,
    catchUps: invites.filter(({ catchUp }) => catchUp),
  };
}

/** Different members may offer different keys, and only some may be right, so each offer is listed separately. */
const catchUpName = ({ bundle, sender }: ReceivedInvite): string =>
  [
    bundle.community_id,
    sender,
    bundle.channels
      .map(({ id }) => id.toLowerCase())
      .toSorted()
      .join(),
  ].join('|');

const isNewer = (a: ReceivedInvite, b: ReceivedInvite): boolean =>
  a.receivedAt === b.receivedAt ? a.wrapId < b.wrapId : a.receivedAt > b.receivedAt;
