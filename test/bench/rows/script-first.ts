import { measurePageScripts } from '../../page-scripts.ts';
import { arrive } from '../chat.ts';

const { firstKb } = await measurePageScripts(await arrive('farid'));

export default {
  name: 'script before the first messages',
  peer: 'the 160 KB that it may be',
  figures: 'sizes',
  atMost: 1,
  ours: () => firstKb,
  theirs: () => 160,
};
