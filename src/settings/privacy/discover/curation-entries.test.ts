import { nprofileEncode, npubEncode } from 'nostr-tools/nip19';
import { expect, test } from 'vitest';
import { addCurationEntries, curationEntries } from './curation-entries.ts';

const [ana, ben] = ['ab'.repeat(32), 'cd'.repeat(32)];

test.each([
  ['', ['sarvik-developers']],
  [' None ', []],
  [`${ana}, broken`, [ana, 'broken']],
])('curationEntries reads the setting %j as %j', (setting, entries) =>
  expect(curationEntries(setting)).toEqual(entries),
);

test('addCurationEntries skips entries that exist in another spelling', () => {
  const entries = [npubEncode(ana), 'SARVIK-developers'];
  const text = `${nprofileEncode({ pubkey: ana })} ${ben}, ${npubEncode(ben)} sarvik-developers`;
  expect(addCurationEntries(entries, text)).toEqual([...entries, ben]);
});
