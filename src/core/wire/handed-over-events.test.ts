import 'fake-indexeddb/auto';
import { finalizeEvent, generateSecretKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { NostrEvent } from '../contracts/events.ts';
import type { Release } from '../contracts/release.ts';
import { installPhoneShell, type ScriptedPhoneShell } from '../native/scripted-phone-shell.ts';
import { routePushedEvent, watchHandedOverEvents } from './handed-over-events.ts';
import type { WireSource } from './types.ts';

const RELAY = 'wss://relay.example';
const sign = (content: string, kind = 1): NostrEvent =>
  finalizeEvent({ kind, content, tags: [], created_at: 1000 }, generateSecretKey());
const forge = (event: NostrEvent): NostrEvent => ({ ...event, sig: 'ab'.repeat(64) });

let shell: ScriptedPhoneShell;
let stop: Release;
/** The events collected by the phone's service, as JSON, in batches. */
let collected: string[][];
let routed: [content: string, source: WireSource][];
let keeps: boolean;

beforeEach(() => {
  [collected, routed, keeps] = [[], [], true];
  shell = installPhoneShell('android', {
    App: {},
    SarvikNotification: {
      drainEvents: () => ({ events: collected[0] ?? [], ids: collected[0]?.length, relay: RELAY }),
      ackDrain: ({ ids }: { ids: number }) => {
        if (ids === collected[0]?.length) collected.shift();
      },
    },
  });
});
afterEach(() => {
  stop();
  shell.remove();
});

const watch = () => {
  stop = watchHandedOverEvents(async (events, source) => {
    routed.push(...events.map(({ content }): [string, WireSource] => [content, source]));
    return keeps;
  });
};

test('only valid events from the phone’s service are routed, batch by batch', async () => {
  const altered = { ...sign('wrap', 1059), content: 'altered wrap' };
  const texts = [sign('one'), forge(sign('forged')), sign('wrap', 1059), altered].map((event) => JSON.stringify(event));
  collected = [[...texts, '{', '{"id":7}'], [JSON.stringify(sign('two'))]];
  watch();
  await expect.poll(() => collected).toEqual([]);
  const source = { live: false, relay: RELAY };
  expect(routed).toEqual(['one', 'wrap', 'two'].map((content) => [content, source]));

  for (const event of [forge(sign('forged')), sign('live')]) {
    shell.emit('SarvikNotification', 'relayEvent', { event: JSON.stringify(event), relay: RELAY });
  }
  await expect.poll(() => routed.at(-1)).toEqual(['live', { live: true, relay: RELAY }]);
  expect(routed).toHaveLength(4);
});

test('events that could not be stored stay with the service until the app is active again', async () => {
  collected = [[JSON.stringify(sign('one'))]];
  keeps = false;
  watch();
  await expect.poll(() => routed.length).toBe(1);
  expect(collected).toHaveLength(1);
  keeps = true;
  shell.emit('App', 'appStateChange', { isActive: true });
  await expect.poll(() => collected).toEqual([]);
});

test('routePushedEvent accepts only a valid wrap', async () => {
  watch();
  const wrap = sign('pushed', 1059);
  expect(await Promise.all([wrap, { ...wrap, content: 'x' }, sign('note'), 7].map(routePushedEvent))).toEqual([
    true,
    false,
    false,
    false,
  ]);
  expect(routed).toEqual([['pushed', { live: true }]]);
  stop();
  expect(await routePushedEvent(wrap)).toBe(false);
});
