/*
 * Founds the community anew in each run and takes its longest task.
 */
import { openLargeFounding } from '../large-founding.ts';

const refound = await openLargeFounding();

export default {
  name: 'longest time without a frame meanwhile',
  peer: 'what nobody notices (50 ms)',
  atMost: 1,
  ours: async () => (await refound()).longestTaskMs,
  theirs: () => 50,
};
