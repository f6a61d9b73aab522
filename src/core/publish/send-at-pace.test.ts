import { finalizeEvent, generateSecretKey } from 'nostr-tools/pure';
import { expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import { startTestRelay } from '../../../test/network/relay.ts';
import { RelayConnection } from '../relay/relay-connection.ts';
import type { OpenSocket } from '../relay/relay-link.ts';
import { sendAtPace } from './send-at-pace.ts';

test('sendAtPace delivers all events to a relay with a rate limit, and urgent ones first', async () => {
  const relay = await startTestRelay({ pace: { events: 3, ms: 1_200 } });
  const connection = new RelayConnection(relay.url, { openSocket: ((url) => new WebSocket(url)) as OpenSocket });
  onTestFinished(async () => {
    await connection.close();
    await relay.close();
  });
  const accepted: string[] = [];
  const send = async (content: string, isUrgent = false) => {
    const event = finalizeEvent({ kind: 1, content, tags: [], created_at: 1 }, generateSecretKey());
    await sendAtPace({ relay: () => connection }, relay.url, event, { isUrgent, timeoutMs: 2_000 });
    accepted.push(content);
  };
  const many = Array.from({ length: 8 }, (_, index) => send(`${index}`));
  await expect.poll(() => accepted.length).toBe(3);
  await Promise.all([...many, send('urgent', true)]);
  expect(accepted.indexOf('urgent')).toBeLessThan(5);
  expect(relay.events).toHaveLength(9);

  relay.script({ pace: undefined, refuseEvents: 'blocked: no' });
  await expect(send('refused')).rejects.toThrow('blocked: no');
});
