import { expect, test } from 'vitest';
import type { CalendarEntry, TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { tombstoneRoot } from '#src/chat/timeline/list/threads/tombstone.ts';
import { editOf, onchainZapOf, pollOf, rsvpTo, threadReplyTo, zapOf } from './channel-writes.ts';

const message: TimelineMessage = {
  id: 'm',
  pubkey: 'ann',
  created_at: 1,
  kind: 9,
  content: 'Hello ',
  tags: [['expiration', '99']],
};

test.each([' Hello', '   ', ''])('editOf returns undefined for the unchanged or empty text %j', (text) =>
  expect(editOf(message, text)).toBeUndefined(),
);

test('an edit or an RSVP expires together with what it refers to', () => {
  expect(rsvpTo({ event: message } as CalendarEntry, 'accepted')).toMatchObject({ target: 'm', expiration: 99 });
  expect(editOf(message, ' Hi ')).toMatchObject({ content: 'Hi', expiration: 99 });
  expect(editOf({ ...message, tags: [] }, 'Hi')).toMatchObject({ expiration: null });
});

test('an edit has the emoji used in its text, and keeps those of the message', () => {
  const emoji = (shortcode: string, host = 'mine') => ({ shortcode, url: `https://${host}.example/${shortcode}` });
  const tags = [['emoji', 'wave', 'https://sent.example/wave']];
  const emojis = [emoji('wave'), emoji('boat'), emoji('unused')];
  expect(editOf({ ...message, tags }, 'Hi :wave: :boat:', emojis)?.extraTags).toEqual([
    ...tags,
    ['emoji', 'boat', 'https://mine.example/boat'],
  ]);
});

test('a poll has the emoji used in its question', () => {
  const emojis = ['boat', 'unused'].map((shortcode) => ({ shortcode, url: `https://mine.example/${shortcode}` }));
  const poll = { question: 'By :boat:?', options: [], pollType: 'singlechoice', durationDays: 0 } as const;
  expect(pollOf(poll, emojis).extraTags?.filter(([name]) => name === 'emoji')).toEqual([
    ['emoji', 'boat', 'https://mine.example/boat'],
  ]);
});

test('a private zap requires a payment proof', () => {
  const payment = { amountMsats: 1_000, bolt11: 'lnbc1', comment: '' };
  expect(() => zapOf(message, payment)).toThrow('A private zap needs its payment proof.');
  expect(zapOf(message, { ...payment, preimage: 'ff' }).extraTags).toContainEqual(['preimage', 'ff']);
});

test('an on-chain zap names the address of a replaceable event', () => {
  const payment = { txid: 'ab', amountSats: 5_000, comment: 'Nice' };
  expect(onchainZapOf({ ...message, kind: 31_923, tags: [['d', 'party']] }, payment).extraTags).toEqual([
    ['i', 'bitcoin:tx:ab'],
    ['p', 'ann'],
    ['amount', '5000'],
    ['a', '31923:ann:party'],
    ['k', '31923'],
    ['alt', 'Bitcoin zap: 5,000 sats'],
  ]);
  expect(onchainZapOf(message, payment).extraTags?.map(([name]) => name)).not.toContain('a');
});

test('threadReplyTo drops tags that only other kinds of replies use', () => {
  const tags = ['h', 'e', 'q', 'p'].map((name) => [name, 'x']);
  expect(threadReplyTo(message, 'Yes', tags)).toMatchObject({ replyTo: { id: 'm' }, extraTags: [['p', 'x']] });
});

test('a reply to a missing message takes its author from other replies, or else throws', () => {
  const author = 'a'.repeat(64);
  const answer = { ...message, kind: 1111, tags: [['P', author]] };
  expect(threadReplyTo(tombstoneRoot('gone'), 'Yes', [], [answer]).replyTo).toMatchObject({
    id: 'gone',
    pubkey: author,
  });
  expect(() => threadReplyTo(tombstoneRoot('gone'), 'Yes', [])).toThrow('Original message not loaded');
});
