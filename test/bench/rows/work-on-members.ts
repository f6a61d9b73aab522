/*
 * Opens the page once and repeats the work on it each round, comparing the figure with a constant
 * of 50 ms.
 */
import { openManyMembers, workOnMembers } from '../large-membership.ts';

const LONGEST_MS = 50;

const page = await openManyMembers();

export default {
  name: 'longest time without a frame while 5,000 members are searched, sorted, chosen and asked about',
  peer: `${LONGEST_MS} ms, on a machine that does nothing else`,
  atMost: 1,
  ours: () => workOnMembers(page),
  theirs: () => LONGEST_MS,
};
