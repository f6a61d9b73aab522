import type { CommunityId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { ChannelKey, ControlState, EditionFloor, Hex64, PlainRumor } from '#src/community/protocol/types.ts';
import type { Change } from './changes.ts';

/** All that the state of a community depends on. */
export interface ControlFoldInput {
  readonly communityId: Uint8Array;
  readonly owner: Pubkey;
  readonly rumors: readonly PlainRumor[];
  readonly floors: ReadonlyMap<Hex64, EditionFloor>;
  /** The rumors that came along when the community got a new root. */
  readonly admittedIds?: ReadonlySet<EventId>;
  /** What an earlier fold has left for this one. */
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

/** All but the rumors. */
export type FoldSettings = Omit<ControlFoldInput, 'rumors'>;

export interface FoldQuestion {
  readonly id: CommunityId;
  /** Those that came since the last question. */
  readonly rumors: readonly PlainRumor[];
  /** How many rumors the worker has got before. */
  readonly follows: number;
  /** Since the last question. */
  readonly settings: Change | undefined;
}

export type FolderQuestion = FoldQuestion | 'forget';

/** `state`: since the last answer for this community. `stateText`: the state as the device keeps it. */
export type WrittenFold = Omit<ControlFold, 'state'> & { readonly state: Change; readonly stateText: string };

/** `same`: as the last answer for this community. `unknown`: the worker doesn't have the earlier rumors. */
export type FolderAnswer = WrittenFold | 'same' | 'unknown' | 'forgotten';
