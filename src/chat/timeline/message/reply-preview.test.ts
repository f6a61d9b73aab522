import { npubEncode } from 'nostr-tools/nip19';
import { expect, test } from 'vitest';
import { previewPieces } from './reply-preview.ts';

const ADA = 'ad'.repeat(32);
const read = (content: string, hidesMedia = false) =>
  previewPieces(content, hidesMedia)
    .map((piece) => {
      if (piece.type === 'spoiler') return '▒';
      return piece.type === 'mention' ? `@${piece.pubkey.slice(0, 2)}` : piece.text;
    })
    .join('')
    .trimEnd();

test.each([
  ['See https://a.example/x for more', 'See 📎 for more', 'See  for more'],
  ['https://a.example/x.png', '📎', ''],
  ['', '📎', ''],
  [`Ask nostr:${npubEncode(ADA)}!`, 'Ask @ad!', 'Ask @ad!'],
  ['**Nina** dies ||in the ~~last~~ *first* act||!', 'Nina dies ▒!', 'Nina dies ▒!'],
  ['# Plan\n- one\n- [two](https://a.example/(\n> `three`', 'Plan one [two](📎 three', 'Plan one [two]( three'],
  ['Read [the minutes](https://a.example/m) first', 'Read the minutes first', 'Read the minutes first'],
  ['npub1broken stays', 'npub1broken stays', 'npub1broken stays'],
])('%j is previewed as %j, beside a picture as %j', (content, alone, besidePicture) => {
  expect([read(content), read(content, true)]).toEqual([alone, besidePicture]);
});

test('the preview of a message with 1,000 mentions contains fewer than 10 of them', () => {
  const mentions = previewPieces(`${npubEncode(ADA)} `.repeat(1000), false).filter(({ type }) => type === 'mention');
  expect(mentions.length).toBeLessThan(10);
});

test('a spoiler that the preview cuts off stays hidden', () => {
  expect(read(`It was ||the ${'very '.repeat(2_000)}butler||`)).toBe('It was');
  expect(read(`It was ||the ${'very '.repeat(200)}butler||`)).toBe('It was ▒');
});
