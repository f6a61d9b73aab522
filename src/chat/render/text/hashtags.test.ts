import { expect, test } from 'vitest';
import { extractHashtags } from './hashtags.ts';

test('hashtags in lower case, as often as they stand there', () => {
  expect(extractHashtags('#Nostr #nostr, #dev-ops- #_x #über a#1 #- # #')).toEqual([
    'nostr',
    'nostr',
    'dev-ops',
    '_x',
    'über',
    '1',
  ]);
});
