/*
 * Measures the scripts once while loading, so each run returns the same size.
 */
import { measurePageScripts } from '../../page-scripts.ts';
import { arrive } from '../chat.ts';

const kilobytes = await measurePageScripts(await arrive('farid'));

export default {
  name: 'script before the first messages and their text box',
  peer: 'the 330 KB that it may be',
  figures: 'sizes',
  atMost: 1,
  ours: () => kilobytes,
  theirs: () => 330,
};
