import { npubEncode } from 'nostr-tools/nip19';
import { expect, test } from 'vitest';
import { previewPieces } from './reply-preview.ts';

const ADA = 'ad'.repeat(32);
const read = (content: string, hidesMedia = false) =>
  previewPieces(content, hidesMedia)
    .map((piece) => (piece.type === 'mention' ? `@${piece.pubkey.slice(0, 2)}` : piece.text))
    .join('');

test.each([
  ['See https://a.example/x for more', 'See 📎 for more', 'See  for more'],
  ['https://a.example/x.png', '📎', ''],
  ['', '📎', ''],
  [`Ask nostr:${npubEncode(ADA)}!`, 'Ask @ad!', 'Ask @ad!'],
  ['npub1broken stays', 'npub1broken stays', 'npub1broken stays'],
])('%j is previewed as %j, beside a picture as %j', (content, alone, besidePicture) => {
  expect([read(content), read(content, true)]).toEqual([alone, besidePicture]);
});

test('a message of a thousand mentions asks for few profiles', () => {
  const mentions = previewPieces(`${npubEncode(ADA)} `.repeat(1000), false).filter(({ type }) => type === 'mention');
  expect(mentions.length).toBeLessThan(10);
});
