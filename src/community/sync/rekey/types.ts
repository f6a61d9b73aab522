// The types for changing a community's keys.
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { ChannelId, CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { KvStore } from '#src/core/contracts/store.ts';
import type { Community, ControlState, Epoch } from '#src/community/protocol/types.ts';
import type { CommunityListAction, CommunityListEntry } from '../list/types.ts';

/** The account whose keys are changed, and access to data in other folders. */
export interface KeyAccess {
  readonly pool: Pick<RelayPool, 'relay'>;
  readonly user: SignedInUser;
  /** Must encrypt its values. */
  readonly secrets: KvStore;
  /** The community's current entry in the account's list; `undefined` if it was left. */
  readonly entryNow: (idHex: CommunityId) => CommunityListEntry | undefined;
  /** Loads changes of the list by other tabs, so that `entryNow` returns them. */
  readonly readList: () => Promise<unknown>;
  /** Changes the account's community list and publishes it. Rejects if that isn't possible now. */
  readonly changeList: (action: CommunityListAction) => Promise<unknown>;
  /** Whether this account has created invite links for the community. */
  readonly hasInviteLinks: (community: Community) => Promise<boolean>;
  /**
   * Updates them to the community's current keys. `severedEpoch`: the root epoch that just locked someone out. Links
   * from before it are revoked.
   */
  readonly renewInviteLinks: (community: Community, severedEpoch?: Epoch) => Promise<void>;
  /** Moves the application form to the community's current keys. */
  readonly moveApplyForm: (community: Community) => Promise<void>;
}

/** A request to replace the key of a private channel. */
export interface ChannelRekeyRequest {
  readonly channelIdHex: ChannelId;
  /** The epoch of the key to be replaced. If the channel has another one by then, nothing is done. */
  readonly epoch?: Epoch;
  /** The members who get the new key, in addition to its creator. */
  readonly keepRecipients: readonly Pubkey[];
  /** The members to be locked out. */
  readonly removedTargets: readonly Pubkey[];
  /** Whether this is part of a ban. The permission to ban is then sufficient. */
  readonly forBan?: boolean;
}

/** A request to replace the community's root. */
export interface RefoundRequest {
  /** Members who get the new keys, in addition to those in the guestbook. */
  readonly keep: readonly Pubkey[];
  /** Members who must not get them. */
  readonly exclude: readonly Pubkey[];
  /**
   * Whether only the members in `keep` get the new keys. Used for bans: people who have joined since then may be banned
   * ones under another name.
   */
  readonly onlyKeep?: boolean;
  readonly onProgress?: (progress: RefoundProgress) => void;
  /** Whether to only complete an earlier, unfinished change. */
  readonly resumeOnly?: boolean;
  /** Called after acquiring the lock, because another tab may have done it in the meantime. */
  readonly isOwed?: () => Promise<boolean>;
}

export type RefoundProgress =
  | { readonly step: 'reading' | 'links' | 'saving' }
  | {
      readonly step: 'encrypting' | 'rolling' | 'carrying' | 'guestbook' | 'channels';
      readonly done: number;
      readonly total: number;
    };

/** What founding a new root needs in addition. */
export interface RefoundAccess extends KeyAccess {
  /** Loads the members from stored data. */
  readonly loadMembers: (community: Community, state: ControlState) => Promise<ReadonlySet<Pubkey>>;
}
