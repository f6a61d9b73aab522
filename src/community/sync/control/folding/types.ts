import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { ChannelKey, ControlState, EditionFloor, Hex64, PlainRumor } from '#src/community/protocol/types.ts';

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

/** `follows`: how many rumors the worker has got before; `rumors` are only those that came since. */
export type FolderQuestion = (ControlFoldInput & { readonly follows: number }) | 'forget';

/** `stateText`: the state as the device keeps it. */
type WrittenFold = ControlFold & { readonly stateText: string };

/** `same`: as the last answer for this community. `unknown`: the worker doesn't have the earlier rumors. */
export type FolderAnswer = WrittenFold | 'same' | 'unknown' | 'forgotten';
