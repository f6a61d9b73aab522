// While many messages are written, one device is closed, one is offline, and one is slow. `npm run storm -- absence
// --seed 3 --messages 5000` runs the test with other relays and more messages.
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { controlNetwork } from '../e2e/support/control-network.ts';
import { openBrowser } from '../e2e/support/open-browser.ts';
import { startOwnRelays } from '../e2e/support/own-relays.ts';
import { member } from '../e2e/support/steps.ts';
import { writeMessages } from '../e2e/support/written-messages.ts';
import type { TestRelay } from '../network/relay.ts';
import { memberNamed } from '../network/seed-members.ts';
import { findFaults, log } from './compare-devices.ts';
import { MAIN_CHAT, planAbsence, type PlannedMessage, READERS, ROOMS } from './plan-absence.ts';
import { openRooms } from './rooms.ts';
import { StormDevice, type WrittenMessage } from './storm-device.ts';

const SEED = Number(process.env.STORM_SEED ?? 8);
const MESSAGES = Number(process.env.STORM_MESSAGES ?? 1_000);
const PER_SECOND = 50;
const SLOWNESS = 4;
/** On a busy machine, it takes long to open three devices and to decrypt all messages on each of them. */
const PATIENCE_MS = Math.max(120_000, MESSAGES * 120);
const CATCH_UP_MS = 60_000;
const STRICT_CATCH_UP_MS = 360_000;

test(
  `after absence ${SEED} every device has all of ${MESSAGES} messages, and marks what is unread`,
  { timeout: PATIENCE_MS * 4 + STRICT_CATCH_UP_MS + (MESSAGES / PER_SECOND) * 2_000 },
  async () => {
    const browser = await openBrowser();
    const network = await startOwnRelays();
    const { relays } = network;
    const { limits, messages, requestsPerMinute } = planAbsence(SEED, MESSAGES, relays.length);
    log(`relays give ${limits.join(' and ')} events, and answer ${requestsPerMinute} requests a minute`);
    try {
      await openRooms(relays);
      const contexts = await Promise.all(READERS.map(() => network.openDevice(browser)));
      const connection = await controlNetwork(contexts[1]!);
      const devices = await Promise.all(
        READERS.map((name, at) => StormDevice.arrive(name, member(name).nsec, contexts[at]!)),
      );
      const [closed, , slow] = devices as [StormDevice, StormDevice, StormDevice];
      await expectToListen(devices, relays);

      await closed.leave();
      await connection.cut();
      await slow.slowDown(SLOWNESS);
      for (const [at, relay] of relays.entries()) relay.script({ maxEvents: limits[at], requestsPerMinute });
      const written = await writeAll(messages, relays);
      // Both relays now hide messages until a login. One asks late, the other is busy at first.
      relays[0]!.script({ login: 'streams', asksAfterMs: 600 });
      relays[1]!.script({ loginMs: 800, refuseLogins: ({ pubkey }) => (/^[0-3]/.test(pubkey) ? 'error: busy' : '') });
      await Promise.all([closed.comeBack(), connection.restore(), slow.slowDown(1)]);
      relays[1]!.script({ refuseLogins: undefined });
      relays[1]!.cut();

      const textsByRelay = relays.map((_, at) =>
        messages.filter(({ relay = at }) => relay === at).map(({ text }) => text),
      );
      const backMs = Date.now();
      const catchUpMs = requestsPerMinute < Infinity ? STRICT_CATCH_UP_MS : CATCH_UP_MS;
      const leftMs = () => backMs + catchUpMs + PATIENCE_MS - Date.now();
      const faults = async () => {
        const held = await Promise.all(devices.map(async (device) => [device.name, await device.stored()] as const));
        const counts = Object.fromEntries(held.map(([name, { length }]) => [name, length]));
        const requests = relays.map(({ received }) => received.filter(([type]) => type === 'REQ').length);
        log(`after ${Date.now() - backMs} ms and ${requests.join(' and ')} requests`, counts);
        return findFaults(written, new Map(held), textsByRelay);
      };
      await expect.poll(faults, { timeout: leftMs(), interval: 1_000 }).toEqual([]);
      for (const device of devices) {
        await expect.poll(() => device.marks(ROOMS), { timeout: leftMs() }).toEqual(marksFor(device.name, messages));
      }
      log(`everything is marked after ${Date.now() - backMs} ms`);
      const chat = messages.filter(({ channel }) => channel === MAIN_CHAT).map(({ text }) => text);
      await Promise.all(devices.map(async (device) => expect(await device.shown(chat[0]!)).toEqual(chat)));
    } finally {
      await browser.close();
      await network.close();
    }
  },
);

/** Waits until every device receives new messages from all relays. Before that, it may not have subscribed yet. */
async function expectToListen(devices: readonly StormDevice[], relays: readonly TestRelay[]): Promise<void> {
  for (const [at, relay] of relays.entries()) {
    relay.add(...(await writeMessages(MAIN_CHAT, [{ text: `Hello from relay ${at}`, ms: Date.now() }], 'owner')));
  }
  for (const device of devices) {
    await expect.poll(() => device.count('Hello from relay'), { timeout: PATIENCE_MS }).toBe(relays.length);
  }
}

/** Writes the messages at the pace of a busy community. */
async function writeAll(messages: readonly PlannedMessage[], relays: readonly TestRelay[]): Promise<WrittenMessage[]> {
  const written: WrittenMessage[] = [];
  const startMs = Date.now();
  for (const [at, { by, channel, mentions, relay: only, text }] of messages.entries()) {
    await sleep(startMs + (at * 1_000) / PER_SECOND - Date.now());
    const ms = Date.now();
    const tags = mentions && [['p', memberNamed(mentions).pubkey]];
    const wraps = await writeMessages(channel, [{ text, ms, tags }], by);
    for (const [index, relay] of relays.entries()) if (only === undefined || only === index) relay.add(...wraps);
    written.push({ text, ms, lasts: true });
    // Some relays disconnect clients that read too slowly.
    if (at === Math.floor(messages.length / 2)) for (const relay of relays) relay.cut();
  }
  return written;
}

function marksFor(reader: string, messages: readonly PlannedMessage[]): Record<string, string> {
  const marks = ROOMS.map((name) => {
    const inRoom = messages.filter(({ channel }) => channel === name);
    const isMentioned = inRoom.some(({ mentions }) => mentions === reader);
    return [name, isMentioned ? '@' : inRoom.length > 0 ? 'Unread messages' : ''];
  });
  return Object.fromEntries(marks) as Record<string, string>;
}
