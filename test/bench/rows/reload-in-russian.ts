/*
 * Compares reloads of two pages of the same member, so that only the language differs.
 */
import { arrive, reload } from '../chat.ts';

const [russian, english] = await Promise.all([arrive('farid'), arrive('farid')]);
await russian.evaluate(() => localStorage.setItem('ostrel:locale', 'ru'));
await reload(russian);
// If the setting had no effect, both sides would measure the same language.
if ((await russian.evaluate(() => document.documentElement.lang)) !== 'ru') throw new Error('It speaks no Russian');

export default {
  name: 'reload in Russian, until the first messages stand there',
  peer: 'in English',
  atMost: 1.1,
  ours: () => reload(russian),
  theirs: () => reload(english),
};
