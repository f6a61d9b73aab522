/*
 * Measures the share once, on import; a share of 0.005 gives a ratio of 0.5.
 */
import { quietShare } from '../quiet-room.ts';

const share = await quietShare();

export default {
  name: 'work of a page a minute after 500 messages in 10 s, in a room with 10,000 older ones',
  figures: 'sizes',
  peer: 'one percent of a processor',
  atMost: 1,
  ours: () => share,
  theirs: () => 0.01,
};
