import { nprofileEncode, npubEncode } from 'nostr-tools/nip19';
import { expect, test } from 'vitest';
import { parsePubkey, type Pubkey } from '#src/core/contracts/ids.ts';
import { applyDisplayEdit, applyRestoredText, diffEdit, type EditOptions } from './apply-edit.ts';
import { mentionLabel, mentionedPubkeys } from './mentions.ts';
import { buildRichTextModel, canonicalToDisplay, displayToCanonical } from './rich-text-model.ts';

const ANN = parsePubkey('a1'.repeat(32)) as Pubkey;
const BOB = parsePubkey('b2'.repeat(32)) as Pubkey;
const ann = `nostr:${npubEncode(ANN)}`;
const bob = `nostr:${nprofileEncode({ pubkey: BOB, relays: ['wss://relay.example'] })}`;
const labelOf = (pubkey: Pubkey) => ({ [ANN]: '@Ann', [BOB]: '@Bob Bay' })[pubkey] ?? '';
const emojiUrlOf = (shortcode: string) => (shortcode === 'party' ? 'https://emoji.example/party.png' : undefined);
const build = (canonical: string) => buildRichTextModel(canonical, labelOf, emojiUrlOf);

test.each([
  ['references become labels, and custom emoji a placeholder', `hi ${ann}, ${bob} :party:`, 'hi @Ann, @Bob Bay ⬜'],
  ['a reference in capital letters becomes a label', `nostr:${npubEncode(ANN).toUpperCase()}`, '@Ann'],
  ['a reference with an invalid id stays text', `${ann}q`, `${ann}q`],
  ['an unknown shortcode stays text', ':partly: 10:30', ':partly: 10:30'],
  ['inline code stays literal', `\`${ann} :party:\` ${ann}`, `\`${ann} :party:\` @Ann`],
  ['an escaped backtick opens no code', `\\\`${ann}\``, '\\`@Ann`'],
  ['a code block stays literal up to its closing fence', `~~~\n:party:\n~~~\n:party:`, '~~~\n:party:\n~~~\n⬜'],
  ['a code block without a closing fence continues to the end', `:party:\n \`\`\`js\n${ann}`, `⬜\n \`\`\`js\n${ann}`],
])('buildRichTextModel: %s', (_, canonical, display) => expect(build(canonical).display).toBe(display));

test('positions inside a mention map to its edges', () => {
  const model = build(`a ${ann} b`);
  const end = 2 + ann.length;
  expect([2, 3, 6, 7].map((at) => displayToCanonical(model, at, 'start'))).toEqual([2, 2, end, end + 1]);
  expect([2, 3, 6, 7].map((at) => displayToCanonical(model, at, 'end'))).toEqual([2, end, end, end + 1]);
  expect([2, 9, end, end + 1].map((at) => canonicalToDisplay(model, at, 'end'))).toEqual([2, 6, 6, 7]);
});

/** "|" marks the caret after the change. */
test.each<[change: string, canonical: string, typed: string, result: string, options?: EditOptions]>([
  ['a letter typed directly after a mention gets a space before it', ann, '@Annx|', `${ann} x|`],
  ['a full stop typed after a mention gets no space', ann, '@Ann.|', `${ann}.|`],
  ['the space between a mention and a letter cannot be deleted', `${ann} x`, '@Ann|x', `${ann}| x`],
  ['Backspace at the end of a label deletes the mention', `hi ${ann}!`, 'hi @An|!', 'hi |!'],
  ['a letter typed inside a label goes after the mention', `${ann} b`, '@A!|nn b', `${ann}!| b`],
  ['deleting one of two equal emoji deletes the one at the caret', ':party::party:', '|⬜', '|:party:'],
  ['a repeated letter is inserted at the caret', 'aa', 'aa|a', 'aa|a'],
  ['a correction that retypes the same label keeps the mention', `teh ${ann}`, 'the @Ann!|', `the ${ann}!|`],
  ['pasted text that equals a label stays text', `x ${ann}`, 'y @Ann|', 'y @Ann|', { keepLabels: false }],
  ['a reference pasted before a word gets a space after it', 'hello', `${ann}|hello`, `${ann}| hello`],
])('applyTextChange: %s', (_, canonical, typed, result, options) => {
  const caret = typed.indexOf('|');
  const model = build(canonical);
  const { start, end, inserted } = diffEdit(model.display, typed.replace('|', ''), caret);
  const edited = applyDisplayEdit(model, start, end, inserted, options);
  expect(`${edited.canonical.slice(0, edited.caret)}|${edited.canonical.slice(edited.caret)}`).toBe(result);
});

test('applyRestoredText leaves an incomplete label as text', () => {
  expect(applyRestoredText(build(`hi ${ann} `), 'hi @an', 6).canonical).toBe('hi @an');
});

test('applyDisplayEdit replaces mentions whole if the range covers parts of them', () => {
  expect(applyDisplayEdit(build(`${ann} and ${bob}.`), 2, 10, 'us').canonical).toBe('us.');
});

test('diffEdit locates a repeated letter by the caret', () => {
  expect(diffEdit('aa', 'aaa', 2)).toEqual({ start: 1, end: 1, inserted: 'a' });
  expect(diffEdit('aa', 'aaa')).toEqual({ start: 2, end: 2, inserted: 'a' });
});

test('mentionLabel returns one line of at most 40 characters, without control characters', () => {
  expect(mentionLabel('\u202Eeve \n  l\u2069', ANN)).toBe('@eve l');
  expect(mentionLabel('n'.repeat(40), ANN)).toBe(`@${'n'.repeat(40)}`);
  expect(mentionLabel('😀'.repeat(41), ANN)).toBe(`@${'😀'.repeat(39)}…`);
  expect(mentionLabel(' \u200E', ANN)).toMatch(/^@npub1\w{5}…\w{4}$/);
});

test('mentionedPubkeys returns each user once', () =>
  expect(mentionedPubkeys(`${ann} ${bob} ${ann}`)).toEqual([ANN, BOB]));
