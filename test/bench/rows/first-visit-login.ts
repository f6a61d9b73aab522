/*
 * Compares the answers that bob waits for one after another with a fixed three. A fourth would
 * exceed 3 × 1.25 = 3.75.
 */
import { answersInARow } from '../first-visit.ts';

export default {
  name: 'relay answers in a row from Enter to the first messages, where the only relay asks for logins',
  figures: 'counts',
  peer: 'three: the list of communities, the login and the messages',
  atMost: 1.25,
  ours: () => answersInARow('bob', ['guarded']),
  theirs: () => 3,
};
