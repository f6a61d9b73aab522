import { nprofileEncode, npubEncode } from 'nostr-tools/nip19';
import { expect, test } from 'vitest';
import { addCurationEntries, curationEntries } from './curation-entries.ts';

const [ana, ben] = ['ab'.repeat(32), 'cd'.repeat(32)];

test.each([
  ['', ['sarvik-developers']],
  [' None ', []],
  [`${ana}, broken`, [ana, 'broken']],
])('the setting %j has the entries %j', (setting, entries) => expect(curationEntries(setting)).toEqual(entries));

test('whoever is there already, in whatever spelling, is not added again', () => {
  const entries = [npubEncode(ana), 'SARVIK-developers'];
  const text = `${nprofileEncode({ pubkey: ana })} ${ben}, ${npubEncode(ben)} sarvik-developers`;
  expect(addCurationEntries(entries, text)).toEqual([...entries, ben]);
});
