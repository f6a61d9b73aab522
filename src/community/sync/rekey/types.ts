// What changing the keys of a community takes, and what can be asked for.
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { ChannelId, CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { KvStore } from '#src/core/contracts/store.ts';
import type { Community, ControlState, Epoch } from '#src/community/protocol/types.ts';
import type { CommunityListAction, CommunityListEntry } from '../list/types.ts';

/** Whose keys move, and the ways to what is kept elsewhere. */
export interface KeyAccess {
  readonly pool: Pick<RelayPool, 'relay'>;
  readonly user: SignedInUser;
  /** Seals what it keeps. */
  readonly secrets: KvStore;
  /** The community as the account's list has it now; nothing once it has been left. */
  readonly entryNow: (idHex: CommunityId) => CommunityListEntry | undefined;
  /** Takes over what other tabs have done to that list, so that `entryNow` knows it. */
  readonly readList: () => Promise<unknown>;
  /** Changes the account's published list of communities, on all of its devices. Fails when that can't be done now. */
  readonly changeList: (action: CommunityListAction) => Promise<unknown>;
  /** Whether this account has made invite links into the community. */
  readonly hasInviteLinks: (community: Community) => Promise<boolean>;
  /**
   * Makes them lead to the community's present keys. `severedEpoch`: somebody has just been cut off with that root epoch,
   * and the links from before it lead nowhere from now on.
   */
  readonly renewInviteLinks: (community: Community, severedEpoch?: Epoch) => Promise<void>;
  /** Brings the form by which people apply to the community's present keys. */
  readonly moveApplyForm: (community: Community) => Promise<void>;
}

/** A new key for one private channel. */
export interface ChannelRekeyRequest {
  readonly channelIdHex: ChannelId;
  /** The key that is to be replaced. When the channel has another one by then, nothing is done. */
  readonly epoch?: Epoch;
  /** Who gets the new key, beside the one who makes it. */
  readonly keepRecipients: readonly Pubkey[];
  /** Who is cut off by it. */
  readonly removedTargets: readonly Pubkey[];
  /** For a ban, whose right is enough to cut somebody off. */
  readonly forBan?: boolean;
}

/** A new root for the whole community. */
export interface RefoundRequest {
  /** Members who get the new keys, beside those whom the guestbook names. */
  readonly keep: readonly Pubkey[];
  /** Members who must not. */
  readonly exclude: readonly Pubkey[];
  /** They are all. For a ban: whoever the guestbook has named since then may be one of the banned, under another name. */
  readonly onlyKeep?: boolean;
  readonly onProgress?: (progress: RefoundProgress) => void;
  /** Only finishes what was begun earlier. */
  readonly resumeOnly?: boolean;
  /** Asked when it is this one's turn: another tab may have done it meanwhile. */
  readonly isOwed?: () => Promise<boolean>;
}

export type RefoundProgress =
  | { readonly step: 'reading' | 'links' | 'saving' }
  | {
      readonly step: 'encrypting' | 'rolling' | 'carrying' | 'guestbook' | 'channels';
      readonly done: number;
      readonly total: number;
    };

/** What founding anew has to know beside the keys. */
export interface RefoundAccess extends KeyAccess {
  /** Who belongs to the community, from what this device has stored. */
  readonly loadMembers: (community: Community, state: ControlState) => Promise<ReadonlySet<Pubkey>>;
}
