// What an account is invited to, of all invites that it has received.
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { bundleOffersNewChannels, heldKeyState } from '#src/community/protocol/invites/channels-in-bundle.ts';
import { liveCommunityEntries } from '#src/community/sync/list/live-entries.ts';
import type { CommunityList } from '#src/community/sync/list/types.ts';
import type { ReceivedInvite } from './received-invites.ts';

export interface DirectInvite extends ReceivedInvite {
  readonly communityId: CommunityId;
  readonly name: string;
  /** The account is in the community, and the invite has keys of channels that it can't read yet. */
  readonly catchUp: boolean;
}

export interface InviteInboxItem {
  readonly invite: DirectInvite;
  readonly unread: boolean;
}

export interface InviteInbox {
  readonly items: readonly InviteInboxItem[];
  /** From people whom the account does not know. */
  readonly requests: readonly InviteInboxItem[];
  /** How many items are unread; requests don't count. */
  readonly unreadCount: number;
  readonly catchUps: readonly DirectInvite[];
}

/** Leaves out communities that were joined, or refused after the invite came. Of several to one community the newest stays. */
export function foldDirectInvites(received: readonly ReceivedInvite[], list: CommunityList): DirectInvite[] {
  const held = new Map(liveCommunityEntries(list).map((entry) => [entry.community_id, heldKeyState(entry)]));
  const removedMs = new Map(list.tombstones.map(({ community_id, removed_at }) => [community_id, removed_at]));
  const chosen = new Map<string, DirectInvite>();
  for (const invite of received) {
    const { bundle, receivedAt } = invite;
    const communityId = bundle.community_id as CommunityId;
    if ((removedMs.get(communityId) ?? -1) >= receivedAt * 1000) continue;
    const catchUp = bundleOffersNewChannels(held.get(communityId), bundle);
    if (held.has(communityId) && !catchUp) continue;
    const name = catchUp ? catchUpName(invite) : communityId;
    const known = chosen.get(name);
    if (!known || isNewer(invite, known)) {
      chosen.set(name, { ...invite, communityId, name: bundle.name, catchUp });
    }
  }
  return [...chosen.values()].toSorted((a, b) => (isNewer(a, b) ? -1 : 1));
}

export interface InboxRules {
  /** Until when invites have been looked at, in seconds. */
  readonly lastReadSecs: number;
  readonly isKnownSender: (pubkey: Pubkey) => boolean;
  readonly mutedSenders: ReadonlySet<string>;
  /** Whether the person has to decide about these keys. */
  readonly showCatchUp: (wrapId: string) => boolean;
}

export function groupInviteInbox(invites: readonly DirectInvite[], rules: InboxRules): InviteInbox {
  const { isKnownSender, lastReadSecs, mutedSenders, showCatchUp } = rules;
  const entriesOf = (isMeant: (invite: DirectInvite) => boolean): InviteInboxItem[] =>
    invites.filter(isMeant).map((invite) => ({ invite, unread: invite.receivedAt > lastReadSecs }));
  const items = entriesOf(({ catchUp, sender, wrapId }) =>
    catchUp ? showCatchUp(wrapId) : !mutedSenders.has(sender) && isKnownSender(sender),
  );
  return {
    items,
    requests: entriesOf(({ catchUp, sender }) => !catchUp && !mutedSenders.has(sender) && !isKnownSender(sender)),
    unreadCount: items.filter(({ unread }) => unread).length,
    catchUps: invites.filter(({ catchUp }) => catchUp),
  };
}

/** Different people may offer different keys, and only some of them the right ones. */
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
