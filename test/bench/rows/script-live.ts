/*
 * Measures a page's script size once, on import, so each round compares the same two numbers.
 */
import { measurePageScripts } from '../../page-scripts.ts';
import { arrive } from '../chat.ts';

const { liveKb } = await measurePageScripts(await arrive('farid'));

export default {
  name: 'script before one can write',
  peer: 'the 315 KB that it may be',
  figures: 'sizes',
  atMost: 1,
  ours: () => liveKb,
  theirs: () => 315,
};
