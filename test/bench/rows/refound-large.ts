/*
 * Founds the community anew in each run and compares the time with 60,000 ms.
 */
import { openLargeFounding } from '../large-founding.ts';

const refound = await openLargeFounding();

export default {
  name: 'found a community of 1,000 members anew',
  peer: 'a minute',
  atMost: 1,
  ours: async () => (await refound()).tookMs,
  theirs: () => 60_000,
};
