import { expect, test } from 'vitest';
import { rankEntry } from './rank-entry.ts';

const NOTES = 'Notes Alice npub1c58j68l 3ca0b1e5';

test.each([
  ['letters that are only strewn over it', NOTES, 'cable', 0],
  ['the beginning of a word, in any case', 'weather-pictures Ostrel', 'PICT', 1],
  ['the inside of a word', 'weather-pictures Ostrel', 'eath', 0.5],
  ['several words in any order', 'I bring the long cable.', 'cable long', 1],
  ['accents that nobody typed', 'Inês Duarte', 'ines', 1],
  ['words in quotation marks', 'I bring the long cable.', '"long cable"', 1],
  ['words of which one is missing', 'I bring the long cable.', 'long ladder', 0],
])('an entry with %s', (_, entry, typed, rank) => expect(rankEntry(entry, typed)).toBe(rank));
