import { finalizeEvent, generateSecretKey } from 'nostr-tools/pure';
import { expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { startTestRelay } from '../../../../test/network/relay.ts';
import { newMember } from '../channel.fixture.ts';
import { readMail } from './read-mail.ts';

test('readMail passes on each wrap once, retries wraps that failed, and finds backdated new ones', async () => {
  const relays = [await startTestRelay(), await startTestRelay()];
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  const pool = new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket);
  onTestFinished(async () => {
    await pool.close();
    for (const relay of relays) await relay.close();
  });
  const [me, former] = [newMember().pubkey, newMember().pubkey];
  const send = (reader: Pubkey, secondsAgo: number): string => {
    const tags = [
      ['p', reader],
      ['k', '1984'],
    ];
    const wrap = { kind: 1059, content: '', tags, created_at: nowSeconds() - secondsAgo };
    const event = finalizeEvent(wrap, generateSecretKey());
    for (const relay of relays) relay.add(event);
    return event.id;
  };
  const memo = new Map<string, unknown>();
  let isAway = false;
  const poll = async (): Promise<string[]> => {
    const taken: string[] = [];
    const take = async (wraps: readonly NostrEvent[], reader: Pubkey) => {
      for (const { id } of wraps.filter((wrap) => !memo.has(wrap.id))) {
        if (isAway) throw new Error('the signer is away');
        memo.set(id, reader);
        taken.push(id);
      }
    };
    const search = {
      relays: relays.map(({ url }) => url),
      readers: [me, former],
      kind: 1984,
      purpose: 'reports',
      memo,
    };
    await readMail(pool, { ...search, take });
    return taken.toSorted();
  };

  const first = [send(me, 9), send(former, 400_000)].toSorted();
  isAway = true;
  expect(await poll()).toEqual([]);
  isAway = false;
  expect(await poll()).toEqual(first);
  // Wraps are backdated by up to two days.
  const next = send(me, 170_000);
  expect(await poll()).toEqual([next]);
  expect(await poll()).toEqual([]);

  for (const relay of relays) relay.script({ closeRequests: 'error: busy' });
  await expect(poll()).rejects.toThrow('no relay has answered');
});
