import { hkdfSync } from 'node:crypto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import {
  applyFormNaddr,
  buildApplyFormEvent,
  deriveApplyFormKey,
  parseApplyFormAddress,
  readApplyForm,
} from './apply-form.ts';
import { defaultApplyForm, parseApplyForm, parseApplyQuestion } from './parse-apply-form.ts';

const root = new Uint8Array(32).fill(7);
const key = deriveApplyFormKey(root);
const community = 'c'.repeat(64);
const text = { en: 'Why?' };

test('the form’s key is derived from the control root, and forms by other keys are rejected', async () => {
  expect(bytesToHex(key.sk)).toBe(Buffer.from(hkdfSync('sha256', root, '', 'app.ostrel.apply.v1', 32)).toString('hex'));
  const relays = ['wss://a.example', 'wss://b.example'];
  const address = applyFormNaddr(key.pk, relays);
  expect(parseApplyFormAddress(` nostr:${address}`)).toEqual({ pubkey: key.pk, relays });
  expect(parseApplyFormAddress('npub1x')).toBeUndefined();

  const form = defaultApplyForm(community, relays);
  const event = await buildApplyFormEvent(form, key);
  expect(readApplyForm(event, key.pk)?.descriptor).toEqual(form);
  const stranger = deriveApplyFormKey(new Uint8Array(32).fill(8));
  expect(readApplyForm(await buildApplyFormEvent(form, stranger), key.pk)).toBeUndefined();
  expect(readApplyForm({ ...event, content: event.content.replace('open', 'closed') }, key.pk)).toBeUndefined();
  // Of two forms with the same timestamp, relays could keep either.
  const next = await buildApplyFormEvent(form, key, { createdAt: event.created_at });
  expect(next.created_at).toBeGreaterThan(event.created_at);
});

test('parseApplyForm drops invalid fields, and rejects an invalid community or status', () => {
  const form = defaultApplyForm(community, []);
  expect(parseApplyForm({ community: 'x', status: 'open' })).toBeUndefined();
  expect(parseApplyForm({ community, status: 'ajar' })).toBeUndefined();
  const odd = { community, status: 'open', pow: 250, retryAfterDays: -1, dailyLimit: 0, message: [], relays: [3] };
  expect(parseApplyForm({ ...odd, questions: [null, { id: 'a', type: 'short' }] })).toEqual({ ...form, pow: 22 });
  expect(parseApplyForm({ ...form, retryAfterDays: null, rules: { en: 'x'.repeat(5_000), EN: 'no' } })).toEqual({
    ...form,
    retryAfterDays: null,
    rules: { en: 'x'.repeat(4_000) },
  });
});

const option = (id: string) => ({ id, text });
test.each([
  ['bounds', { type: 'long', minLength: 5_000, maxLength: 1.5 }, { type: 'long', required: true, minLength: 1_000 }],
  ['choices without a valid option', { type: 'choice', options: [{ id: 'NO', text }] }, undefined],
  ['an empty text', { type: 'short', text: { en: ' ' } }, undefined],
  [
    'more than 12 options',
    { type: 'choice', required: false, options: Array.from({ length: 13 }, (_, at) => option(`o${at}`)) },
    { type: 'choice', required: false, options: Array.from({ length: 12 }, (_, at) => option(`o${at}`)) },
  ],
])('parseApplyQuestion reads a question with %s', (_, question, expected) => {
  expect(parseApplyQuestion({ id: 'q', text, ...question })).toEqual(expected && { id: 'q', text, ...expected });
});
