// A device that opens a community for the first time folds all of its control editions.
import { getEventHash } from 'nostr-tools/pure';
import { nowMs } from '#src/core/clock.ts';
import { clearControlEditionMemos, decodeControlEditions } from '#src/community/protocol/editions/opened-editions.ts';
import { foldControlState } from '#src/community/protocol/fold/fold-control-state.ts';
import { buildLargeCommunity } from '../large-community.ts';

const { communityId, editions, owner } = buildLargeCommunity();
/**
 * Both sides read this same list and leave it unchanged.
 */
const rumors = editions.map(({ opened }) => opened);

export default {
  name: `fold ${rumors.length} control editions`,
  peer: 'nostr-tools checking their ids',
  atMost: 8,

  ours(): void {
    // Each run has to start like a new device, without what the previous run remembered.
    clearControlEditionMemos();
    const state = foldControlState(decodeControlEditions(rumors), communityId, owner, nowMs());
    // A fold that loses grants has less to do, so a quick but incomplete result must fail.
    if (state.roster.grants.length < 4_000) throw new Error('members have lost their roles');
  },

  theirs(): void {
    for (const { author, content, createdAt, kind, rumorId, tags } of rumors) {
      // The opened editions name their fields differently, so author and createdAt go back to the
      // names that are hashed into the id.
      const id = getEventHash({ pubkey: author, created_at: createdAt, kind, tags, content });
      if (id !== rumorId) throw new Error('a sound edition was refused');
    }
  },
};
