// The list of joined communities as it is stored: its members keep the names that they have there.
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';

/** Members that another version wrote; they go back as they came. */
interface WithExtras {
  readonly [extra: string]: unknown;
}

/** A key that was replaced at some epoch. */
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

/** The root of another epoch than the current one. */
export interface HeldRootEntry extends RetiredKey {
  readonly refounder?: string;
  readonly control_pk?: string;
  readonly control_root?: string;
}

/** Everything with which one community can be read at one root epoch, and at those before. */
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
  /** Raised with every change, so that the change wins on other devices. */
  readonly rev?: number;
  readonly held_roots?: readonly HeldRootEntry[];
  /** Who founded the community anew at this root epoch. */
  readonly refounder?: string;
}

/** This account was cut out of a channel: its keys from before that epoch go. */
export interface ChannelCut {
  readonly id: string;
  readonly epoch: number;
}

export interface CommunityListEntry extends WithExtras {
  readonly community_id: string;
  /** The material of the oldest root epoch that this account has known; the current one until the root changes. */
  readonly seed?: JoinMaterial;
  readonly current: JoinMaterial;
  /** In milliseconds; it moves on with each new root that the account gets. */
  readonly added_at: number;
  /** In milliseconds. Entries of other versions may lack it: `joinedMsOf` reads it. */
  readonly joined_at?: number;
  /** Until when a member who needs an invite back has refused those that came, in milliseconds. */
  readonly refused_at?: number;
  /** The root epoch from which this account is no longer a member. */
  readonly excluded_at_epoch?: number;
  readonly channel_cuts?: readonly ChannelCut[];
  /** The invite link by which the community was joined. */
  readonly invite_ref?: string;
}

export interface CommunityTombstone extends WithExtras {
  readonly community_id: string;
  /** In milliseconds. */
  readonly removed_at: number;
  /** Missing when the account has left by itself. */
  readonly removed_by?: CommunityRemoval;
}

export type CommunityRemoval = 'ban' | 'kick';

export interface CommunityList extends WithExtras {
  readonly entries: readonly CommunityListEntry[];
  readonly tombstones: readonly CommunityTombstone[];
}

/** A slice of the list, small enough for one event. */
export interface CommunityListFragment extends CommunityList {
  /** How many fragments this edition of the list has. */
  readonly frags: number;
}

/** A join that is not in the published list yet. */
export interface PendingJoinEntry extends CommunityListEntry {
  /** In milliseconds of the device's clock. */
  readonly pending_first_seen: number;
  readonly pending_attempts: number;
}

export type CommunityListAction =
  | {
      readonly type: 'add';
      readonly entry: CommunityListEntry;
      /** It gives way to whatever the list already knows of the community. */
      readonly replay?: boolean;
      /** Of a community that is joined already, the list keeps the keys it has. */
      readonly keepsKeys?: boolean;
    }
  | {
      readonly type: 'remove';
      readonly communityId: string;
      readonly removedAt?: number;
      readonly removedBy?: CommunityRemoval | undefined;
      /** Only an invite was refused: a community that was joined meanwhile, also on another device, stays. */
      readonly unlessJoined?: boolean;
    }
  | { readonly type: 'exclude'; readonly communityId: string; readonly epoch: number }
  | { readonly type: 'refresh-current'; readonly current: JoinMaterial }
  | {
      readonly type: 'refresh-channels';
      readonly communityId: string;
      readonly channels: readonly ChannelKeyEntry[];
      readonly cuts?: readonly ChannelCut[];
      /** Whether channels that are not named stay. */
      readonly upsert?: boolean;
    }
  | { readonly type: 'refresh-relays'; readonly communityId: string; readonly relays: readonly string[] }
  | {
      readonly type: 'set-control-root';
      readonly communityId: string;
      readonly epoch: number;
      readonly controlRootHex: Hex64;
    };

/** What the screens show of the list, and what the device keeps of it. */
export interface CommunityListQueryData {
  /** The newest event of the list that is known. */
  readonly event?: Rumor;
  readonly list: CommunityList;
  readonly decryptFailed?: boolean;
  /** A relay lacks something, or did not answer: the list is looked at again soon. */
  readonly repairPending?: boolean;
}
