import type { CommunityId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { ChannelKey, ControlState, EditionFloor, Hex64, PlainRumor } from '#src/community/protocol/types.ts';
import type { Change } from './changes.ts';

/** Everything that the state of a community depends on. */
export interface ControlFoldInput {
  readonly communityId: Uint8Array;
  readonly owner: Pubkey;
  readonly rumors: readonly PlainRumor[];
  readonly floors: ReadonlyMap<Hex64, EditionFloor>;
  /** The rumors that were carried over when the community got a new root. */
  readonly admittedIds?: ReadonlySet<EventId>;
  /** Hints from an earlier fold. */
  readonly hints?: string;
  /** The private channels that this member can read. */
  readonly heldChannels: readonly ChannelKey[];
  readonly nowMs: number;
}

export interface ControlFold {
  readonly state: ControlState;
  /** How many of the rumors were editions. */
  readonly editionCount: number;
  /** For the next fold. */
  readonly hints?: string;
}

export type FoldSettings = Omit<ControlFoldInput, 'rumors'>;

export interface FoldQuestion {
  readonly id: CommunityId;
  /** The rumors added since the last question. */
  readonly rumors: readonly PlainRumor[];
  /** The number of rumors that the worker already has. */
  readonly follows: number;
  /** What has changed since the last question. */
  readonly settings: Change | undefined;
}

/** Rumors of a new community, sent while more are on their way. The worker decodes them, which takes half the time. */
export type CollectRequest = Omit<FoldQuestion, 'settings'> & { readonly isCollecting: true };

/** `prepare` only starts the worker. */
export type FolderQuestion = FoldQuestion | CollectRequest | 'forget' | 'prepare';

/**
 * `state`: the change since the last answer for this community. `stateText`: the state as it is stored on the device.
 */
export type WrittenFold = Omit<ControlFold, 'state'> & { readonly state: Change; readonly stateText: string };

/**
 * `same`: nothing has changed since the last answer for this community. `unknown`: the worker doesn't have the earlier
 * rumors.
 */
export type FolderAnswer = WrittenFold | 'same' | 'unknown' | 'forgotten' | 'prepared';
