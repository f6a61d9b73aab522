/*
 * Says a new sentence in each run and counts frames until it shows.
 */
import { arrive, nextSentence, say } from '../chat.ts';

const page = await arrive('alice');

export default {
  name: 'from Enter to the own screen, in frames',
  peer: 'the next frame',
  atMost: 1,
  ours: async () => (await say(page, nextSentence())).frames,
  theirs: () => 1,
};
