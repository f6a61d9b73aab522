import { expect, test } from 'vitest';
import { extractHashtags } from './hashtags.ts';

test('extractHashtags returns hashtags in lower case, including duplicates', () => {
  expect(extractHashtags('#Nostr #nostr, #dev-ops- #_x #über a#1 #- # #')).toEqual([
    'nostr',
    'nostr',
    'dev-ops',
    '_x',
    'über',
    '1',
  ]);
});
