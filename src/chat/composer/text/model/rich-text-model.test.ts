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
  ['references become labels, emoji a placeholder', `hi ${ann}, ${bob} :party:`, 'hi @Ann, @Bob Bay ⬜'],
  ['capital letters are the same reference', `nostr:${npubEncode(ANN).toUpperCase()}`, '@Ann'],
  ['an id that does not decode stays text', `${ann}q`, `${ann}q`],
  ['an unknown shortcode stays text', ':partly: 10:30', ':partly: 10:30'],
  ['inline code is literal', `\`${ann} :party:\` ${ann}`, `\`${ann} :party:\` @Ann`],
  ['an escaped backtick opens no code', `\\\`${ann}\``, '\\`@Ann`'],
  ['a fenced block is literal up to its end', `~~~\n:party:\n~~~\n:party:`, '~~~\n:party:\n~~~\n⬜'],
  ['an open block makes the rest code', `:party:\n \`\`\`js\n${ann}`, `⬜\n \`\`\`js\n${ann}`],
])('%s', (_, canonical, display) => expect(build(canonical).display).toBe(display));

test('positions inside an atom stand for its edges', () => {
  const model = build(`a ${ann} b`);
  const end = 2 + ann.length;
  expect([2, 3, 6, 7].map((at) => displayToCanonical(model, at, 'start'))).toEqual([2, 2, end, end + 1]);
  expect([2, 3, 6, 7].map((at) => displayToCanonical(model, at, 'end'))).toEqual([2, end, end, end + 1]);
  expect([2, 9, end, end + 1].map((at) => canonicalToDisplay(model, at, 'end'))).toEqual([2, 6, 6, 7]);
});

/** "|" marks the caret after the change. */
test.each<[change: string, canonical: string, typed: string, result: string, options?: EditOptions]>([
  ['a letter right behind a mention keeps a blank', ann, '@Annx|', `${ann} x|`],
  ['a full stop needs none', ann, '@Ann.|', `${ann}.|`],
  ['that blank cannot be deleted', `${ann} x`, '@Ann|x', `${ann}| x`],
  ['Backspace at the end of a label takes the mention', `hi ${ann}!`, 'hi @An|!', 'hi |!'],
  ['a letter inside a label goes behind it', `${ann} b`, '@A!|nn b', `${ann}!| b`],
  ['of two equal emoji the one at the caret goes', ':party::party:', '|⬜', '|:party:'],
  ['a double letter is added at the caret', 'aa', 'aa|a', 'aa|a'],
  ['a correction that repeats a label keeps the mention', `teh ${ann}`, 'the @Ann!|', `the ${ann}!|`],
  ['pasted text that reads like a label is text', `x ${ann}`, 'y @Ann|', 'y @Ann|', { keepLabels: false }],
  ['a reference pasted before a word keeps a blank', 'hello', `${ann}|hello`, `${ann}| hello`],
])('%s', (_, canonical, typed, result, options) => {
  const caret = typed.indexOf('|');
  const model = build(canonical);
  const { start, end, inserted } = diffEdit(model.display, typed.replace('|', ''), caret);
  const edited = applyDisplayEdit(model, start, end, inserted, options);
  expect(`${edited.canonical.slice(0, edited.caret)}|${edited.canonical.slice(edited.caret)}`).toBe(result);
});

test('what undoing leaves of a label is text', () => {
  expect(applyRestoredText(build(`hi ${ann} `), 'hi @an', 6).canonical).toBe('hi @an');
});

test('a range that cuts into atoms replaces them whole', () => {
  expect(applyDisplayEdit(build(`${ann} and ${bob}.`), 2, 10, 'us').canonical).toBe('us.');
});

test('a repeated letter is found where the caret is', () => {
  expect(diffEdit('aa', 'aaa', 2)).toEqual({ start: 1, end: 1, inserted: 'a' });
  expect(diffEdit('aa', 'aaa')).toEqual({ start: 2, end: 2, inserted: 'a' });
});

test('labels are one clean line of at most 40 characters', () => {
  expect(mentionLabel('\u202Eeve \n  l\u2069', ANN)).toBe('@eve l');
  expect(mentionLabel('n'.repeat(40), ANN)).toBe(`@${'n'.repeat(40)}`);
  expect(mentionLabel('😀'.repeat(41), ANN)).toBe(`@${'😀'.repeat(39)}…`);
  expect(mentionLabel(' \u200E', ANN)).toMatch(/^@npub1\w{5}…\w{4}$/);
});

test('each person is mentioned once', () => expect(mentionedPubkeys(`${ann} ${bob} ${ann}`)).toEqual([ANN, BOB]));
