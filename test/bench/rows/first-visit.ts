/*
 * Compares the answers in a row with a fixed two. A third would exceed 2 × 1.25 = 2.5.
 */
import { answersInARow } from '../first-visit.ts';

export default {
  name: 'relay answers in a row from Enter to the first messages on a new device',
  figures: 'counts',
  peer: 'two: the list of communities and the messages',
  atMost: 1.25,
  ours: () => answersInARow('amara', ['open', 'guarded']),
  theirs: () => 2,
};
