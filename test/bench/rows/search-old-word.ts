/*
 * Searches one page for two words. The compass message is sent after the history is filled, which
 * makes it the newer match.
 */
import { arrive, fillHistory, findWord, say } from '../chat.ts';

const page = await arrive('yuki');
await fillHistory(page, 100_000, 'There was a lantern in the cellar.');
await say(page, 'I found the compass again.');

export default {
  name: 'find the oldest of 100,000 messages by its word after a reload',
  peer: 'the newest',
  atMost: 1.5,
  ours: () => findWord(page, 'lantern'),
  theirs: () => findWord(page, 'compass'),
};
