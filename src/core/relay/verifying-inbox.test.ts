import { finalizeEvent, generateSecretKey } from 'nostr-tools/pure';
import { expect, test, vi } from 'vitest';
import type { RelayFrame } from './relay-frames.ts';
import { VerifyingInbox } from './verifying-inbox.ts';

const secretKey = generateSecretKey();
const frameOf = (kind: number): RelayFrame => [
  'EVENT',
  'a',
  finalizeEvent({ kind, created_at: 1, tags: [], content: '' }, secretKey),
];

test('events and their EOSE stay in order, and other frames are delivered before them', async () => {
  const received: string[] = [];
  const inbox = new VerifyingInbox(([type]) => {
    received.push(type);
    if (type === 'EVENT') throw new Error('a bad reader');
  });
  for (const frame of [frameOf(1), ['EOSE', 'a'], ['NOTICE', 'hi']] satisfies RelayFrame[]) inbox.push(frame);
  await vi.waitFor(() => expect(inbox.busy).toBe(false));
  expect(received).toEqual(['NOTICE', 'EVENT', 'EOSE']);
});

test('EOSE is delivered even if the events cannot be verified', async () => {
  const received: RelayFrame[] = [];
  const inbox = new VerifyingInbox((frame) => received.push(frame), {
    skipVerify: () => {
      throw new Error('broken');
    },
  });
  inbox.push(frameOf(1));
  inbox.push(['EOSE', 'a']);
  inbox.push(['CLOSED', 'b', '']);
  await vi.waitFor(() => expect(inbox.busy).toBe(false));
  expect(received).toEqual([
    ['EOSE', 'a'],
    ['CLOSED', 'b', ''],
  ]);
});
