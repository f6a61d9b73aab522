// The stored format of the list of joined communities.
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';

/** Fields from other versions, which are preserved. */
interface WithExtras {
  readonly [extra: string]: unknown;
}

/** A key that was replaced. */
export interface RetiredKey extends WithExtras {
  readonly epoch: number;
  readonly key: Hex64;
  /** In seconds. */
  readonly retired_at?: number;
}

export interface ChannelKeyEntry extends WithExtras {
  readonly id: string;
  readonly epoch: number;
  readonly name: string;
  readonly key?: Hex64;
  readonly priors?: readonly RetiredKey[];
}

/** The root of an epoch other than the current one. */
export interface HeldRootEntry extends RetiredKey {
  readonly refounder?: string;
  readonly control_pk?: string;
  readonly control_root?: string;
}

/** Everything needed to read a community at one root epoch and earlier ones. */
export interface JoinMaterial extends WithExtras {
  readonly community_id: string;
  readonly owner: string;
  readonly owner_salt: string;
  readonly community_root: Hex64;
  readonly root_epoch: number;
  readonly control_pk?: string;
  readonly control_root?: string;
  readonly channels: readonly ChannelKeyEntry[];
  readonly relays: readonly string[];
  readonly name: string;
  /** Increases with every change, so that the latest change wins on other devices. */
  readonly rev?: number;
  readonly held_roots?: readonly HeldRootEntry[];
  /** The member who founded this root. */
  readonly refounder?: string;
}

/** Records that this account lost access to a channel. Its keys from before that epoch are dropped. */
export interface ChannelCut {
  readonly id: string;
  readonly epoch: number;
}

export interface CommunityListEntry extends WithExtras {
  readonly community_id: string;
  /** The material of the oldest root epoch that this account has known. Omitted until the root changes. */
  readonly seed?: JoinMaterial;
  readonly current: JoinMaterial;
  /** In milliseconds. Updated with each new root. */
  readonly added_at: number;
  /** In milliseconds. May be missing in entries from other versions, so use `joinedMsOf`. */
  readonly joined_at?: number;
  /** `added_at` as set with the last new root. If it differs, another program has set `added_at` since. */
  readonly rekeyed_at?: number;
  /** When the user last joined before `rekeyed_at`, in milliseconds. Use `chosenMsOf`. */
  readonly chosen_at?: number;
  /** Invites up to this time were declined by a member who needs one to get back in, in milliseconds. */
  readonly refused_at?: number;
  /** The root epoch from which on this account isn't a member any more. */
  readonly excluded_at_epoch?: number;
  readonly channel_cuts?: readonly ChannelCut[];
  /** The invite link with which the community was joined. */
  readonly invite_ref?: string;
}

export interface CommunityTombstone extends WithExtras {
  readonly community_id: string;
  /** In milliseconds. */
  readonly removed_at: number;
  /** Omitted if the user left. */
  readonly removed_by?: CommunityRemoval;
}

export type CommunityRemoval = 'ban' | 'kick';

export interface CommunityList extends WithExtras {
  readonly entries: readonly CommunityListEntry[];
  readonly tombstones: readonly CommunityTombstone[];
}

/** A part of the list that fits into one event. */
export interface CommunityListFragment extends CommunityList {
  /** Number of fragments in this edition of the list. */
  readonly frags: number;
}

/** A join that isn't in the published list yet. */
export interface PendingJoinEntry extends CommunityListEntry {
  /** Device time in milliseconds. */
  readonly pending_first_seen: number;
  readonly pending_attempts: number;
}

export type CommunityListAction =
  | {
      readonly type: 'add';
      readonly entry: CommunityListEntry;
      /** Set for retries. Ignores the entry if the list already knows the community. */
      readonly replay?: boolean;
      /** Keeps the existing keys of a community that is already joined. */
      readonly keepsKeys?: boolean;
    }
  | {
      readonly type: 'remove';
      readonly communityId: string;
      readonly removedAt?: number;
      readonly removedBy?: CommunityRemoval | undefined;
      /**
       * Only an invite was declined, so don't remove a community that was joined in the meantime, possibly on another
       * device.
       */
      readonly unlessJoined?: boolean;
    }
  | { readonly type: 'exclude'; readonly communityId: string; readonly epoch: number }
  | { readonly type: 'refresh-current'; readonly current: JoinMaterial }
  | {
      readonly type: 'refresh-channels';
      readonly communityId: string;
      readonly channels: readonly ChannelKeyEntry[];
      readonly cuts?: readonly ChannelCut[];
      /** Whether to keep channels that aren't listed. */
      readonly upsert?: boolean;
    }
  | { readonly type: 'refresh-relays'; readonly communityId: string; readonly relays: readonly string[] }
  | {
      readonly type: 'set-control-root';
      readonly communityId: string;
      readonly epoch: number;
      readonly controlRootHex: Hex64;
    };

/** The list as shown in the UI and stored on the device. */
export interface CommunityListQueryData {
  /** The newest known event of the list. */
  readonly event?: Rumor;
  readonly list: CommunityList;
  readonly decryptFailed?: boolean;
  /** Whether a relay lacks something or didn't answer, so that the list is checked again soon. */
  readonly repairPending?: boolean;
}
