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

/**
 * Rumors of a new community, sent while more are on their way. The worker folds them without an answer, and caches what
 * the whole fold needs.
 */
export interface CollectRequest extends Omit<FoldQuestion, 'settings'> {
  readonly collecting: Pick<ControlFoldInput, 'communityId' | 'owner'>;
}

/** Asks for the state of the last answer as it is stored on the device. Sent later, because it is large. */
export interface TextRequest {
  readonly textOf: CommunityId;
}

/** `prepare` only starts the worker. */
export type FolderQuestion = FoldQuestion | CollectRequest | TextRequest | 'forget' | 'prepare';

/**
 * `state`: the change since the last answer for this community. In the first one, the head editions have only the ids of
 * their rumors.
 */
export type ChangedFold = Omit<ControlFold, 'state'> & { readonly state: Change };

/**
 * `same`: nothing has changed since the last answer for this community. `unknown`: the worker doesn't have the earlier
 * rumors.
 */
export type FolderAnswer = ChangedFold | { readonly text: string } | 'same' | 'unknown' | 'forgotten' | 'prepared';
