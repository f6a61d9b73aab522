import { expect, test } from 'vitest';
import { parseRelayEvent, relayMessageSchema } from './relay-frames.ts';

const hex = 'a'.repeat(64);
const event = { id: hex, pubkey: hex, created_at: 0, kind: 65_535, tags: [[]], content: '', sig: '' };

test.each([
  ['an event, without unknown fields', ['EVENT', 'a', { ...event, extra: 1 }], ['EVENT', 'a', event]],
  ['the answer to an event', ['OK', hex, true, ''], ['OK', hex, true, '']],
  ['a count', ['COUNT', 'a', { count: 3, extra: 1 }], ['COUNT', 'a', { count: 3 }]],
  ['a login challenge', ['AUTH', 'word'], ['AUTH', 'word']],
])('relayMessageSchema parses %s', (_, frame, data) =>
  expect(relayMessageSchema.safeParse(JSON.stringify(frame))).toEqual({ success: true, data }),
);

test.each([
  ['[]'],
  ['{}'],
  ['null'],
  ['["EOSE","a",1]'],
  ['[["EOSE"],"a"]'],
  ['["HELLO","a"]'],
  [`["OK","${hex}",true]`],
  [`["OK","${hex.toUpperCase()}",true,""]`],
  ['["COUNT","a",{"count":3,"approximate":"yes"}]'],
  ['["COUNT","a",[3]]'],
])('relayMessageSchema rejects %s', (text) =>
  expect(relayMessageSchema.safeParse(text)).toMatchObject({ error: { message: 'not a relay message' } }),
);

test('relayMessageSchema rejects binary data and malformed JSON', () => {
  expect(relayMessageSchema.safeParse(new ArrayBuffer(1))).toMatchObject({ error: { message: 'not a string' } });
  expect(relayMessageSchema.safeParse('["EOSE"').success).toBe(false);
});

test.each([
  [{ kind: 65_536 }],
  [{ kind: 1.5 }],
  [{ created_at: 2 ** 53 }],
  [{ created_at: -1 }],
  [{ id: hex.toUpperCase() }],
  [{ pubkey: undefined }],
  [{ content: undefined }],
  [{ sig: null }],
  [{ tags: ['e'] }],
  [{ tags: [['e', 1]] }],
])('parseRelayEvent returns undefined for an event with %o', (fault) =>
  expect(parseRelayEvent({ ...event, ...fault })).toBeUndefined(),
);
