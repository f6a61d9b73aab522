/*
 * Takes `settledKb` from one measurement on import; as both sides return numbers, elapsed time is
 * ignored.
 */
import { measurePageScripts } from '../../page-scripts.ts';
import { arrive } from '../chat.ts';

const { settledKb } = await measurePageScripts(await arrive('farid'));

export default {
  name: 'script of the signed-in page',
  peer: 'the 300 KB that it may be',
  figures: 'sizes',
  atMost: 1,
  ours: () => settledKb,
  theirs: () => 300,
};
