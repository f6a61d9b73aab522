import { expect, test } from 'vitest';
import { rankEntry } from './rank-entry.ts';

const NOTES = 'Notes Alice npub1c58j68l 3ca0b1e5';

test.each([
  ['letters that are scattered over the entry', NOTES, 'cable', 0],
  ['the start of a word in another case', 'weather-pictures Ostrel', 'PICT', 1],
  ['the middle of a word', 'weather-pictures Ostrel', 'eath', 0.5],
  ['several words in any order', 'I bring the long cable.', 'cable long', 1],
  ['a name without its accents', 'Inês Duarte', 'ines', 1],
  ['words in quotation marks', 'I bring the long cable.', '"long cable"', 1],
  ['several words of which one is missing', 'I bring the long cable.', 'long ladder', 0],
])('rankEntry for %s', (_, entry, typed, rank) => expect(rankEntry(entry, typed)).toBe(rank));
