// While a community is open, each new edition makes the app fold its state again.
import { nowMs } from '#src/core/clock.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { clearControlEditionMemos, decodeControlEditions } from '#src/community/protocol/editions/opened-editions.ts';
import { controlSnapshotHints } from '#src/community/protocol/editions/snapshot-hints.ts';
import { foldControlState } from '#src/community/protocol/fold/fold-control-state.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import { buildLargeCommunity } from '../large-community.ts';

const community = buildLargeCommunity();
const { communityId, editions, owner } = community;
const rumors = editions.map(({ opened }) => opened);

/**
 * With a last state, its heads and snapshot hints go into the fold. Without one, the fold starts
 * from nothing.
 */
const fold = (last?: ControlState): ControlState =>
  foldControlState(
    decodeControlEditions(rumors),
    communityId,
    owner,
    nowMs(),
    last?.heads,
    undefined,
    controlSnapshotHints(last),
  );

/**
 * Both sides share this state: ours folds on from it, theirs replaces it with a full fold of the
 * same growing list.
 */
let state = fold();

export default {
  name: `fold ${rumors.length} control editions again, one of them new`,
  peer: 'the first fold',
  atMost: 0.2,

  ours(): void {
    // The list grows by one in each run, so its length gives a name that no earlier run used.
    const name = `name ${rumors.length}`;
    const [channel] = state.channels.keys();
    rumors.push(
      community.write(owner, EDITION.channel, channel as ChannelId, JSON.stringify({ name, private: false })).opened,
    );
    state = fold(state);
    // A fold that ignored the new edition would look fast, so its name has to arrive in the state.
    if (state.channels.get(channel as ChannelId)?.name !== name) throw new Error('the new edition changed nothing');
  },

  theirs(): void {
    // With the memos left in place, this would no longer be a first fold.
    clearControlEditionMemos();
    state = fold();
  },
};
