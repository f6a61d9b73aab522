import { decodeControlEditions } from '#src/community/protocol/editions/opened-editions.ts';
import { controlSnapshotHints } from '#src/community/protocol/editions/snapshot-hints.ts';
import { foldControlState } from '#src/community/protocol/fold/fold-control-state.ts';
import { parseHints, writeHints } from './hints-text.ts';
import type { ControlFold, ControlFoldInput } from './types.ts';

/** Folds the state from a community's opened entries. */
export function foldEntries(input: ControlFoldInput): ControlFold {
  const { admittedIds, communityId, floors, heldChannels, nowMs, owner, rumors } = input;
  const hints = input.hints === undefined ? undefined : parseHints(input.hints);
  const editions = decodeControlEditions(rumors);
  const state = foldControlState(editions, communityId, owner, nowMs, floors, admittedIds, { ...hints, heldChannels });
  const next = controlSnapshotHints(state);
  return { state, editionCount: editions.length, ...(next && { hints: writeHints(next) }) };
}
