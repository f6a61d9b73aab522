import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { VoiceReaction } from '../types.ts';
import { withReaction } from './use-voice-reactions.ts';

const react = (authors: readonly string[]): readonly string[] => {
  const isKnown = (author: Pubkey) => !author.startsWith('?');
  const reactions = authors.map((author, at) => ({ author, nonce: `${at}` }) as VoiceReaction);
  const shown = reactions.reduce<readonly VoiceReaction[]>((all, each) => withReaction(all, each, isKnown), []);
  return shown.map(({ author }) => author);
};
const some = (name: string, count: number) => Array.from({ length: count }, (_, at) => `${name}${at}`);
const often = (name: string, count: number) => Array.from({ length: count }, () => name);

test.each<[string, readonly string[], readonly string[]]>([
  ['four reactions of each user', [...often('ana', 65), 'bo'], [...often('ana', 4), 'bo']],
  ['at most 24 reactions of strangers', some('?', 65), some('?', 24)],
  [
    'reactions of known users instead of those of strangers',
    [...some('?', 65), 'ana', 'bo'],
    [...some('?', 24).slice(2), 'ana', 'bo'],
  ],
  ['the latest reactions of a group of known users', some('ana', 30), some('ana', 30).slice(6)],
])('withReaction keeps %s', (_, authors, shown) => expect(react(authors)).toEqual(shown));
