// Three people write to each other while everything around them fails. `npm run storm -- --seed 7 --minutes 10` runs it
// longer, or again as it was.
import { setTimeout as sleep } from 'node:timers/promises';
import { chromium } from 'playwright-core';
import { expect, test } from 'vitest';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { CHROMIUM_ARGS, chromiumPath } from '../chromium.ts';
import { startOwnRelays } from '../e2e/own-relays.ts';
import { member } from '../e2e/steps.ts';
import { channelStream } from '../e2e/written-messages.ts';
import type { TestRelay } from '../network/relay.ts';
import { findFaults } from './compare-devices.ts';
import { planStorm } from './plan-storm.ts';
import { applyFault } from './relay-faults.ts';
import { StormDevice, type StormMessage, type WrittenMessage } from './storm-device.ts';

const SEED = Number(process.env.STORM_SEED ?? 7);
const MINUTES = Number(process.env.STORM_MINUTES ?? 2);
/** In which the program lets as many messages out as are written in a turn. */
const TURN_MS = 6_000;
const TURNS = Math.round((MINUTES * 60_000) / TURN_MS);
/** After the storm. Relays that were away get a pause of some minutes, and a busy machine needs its time. */
const CALM_MS = 400_000;
const PEOPLE = ['alice', 'bob', 'owner'];

const TEST_MS = TURNS * 60_000 + CALM_MS * 2;

test(
  `after ${MINUTES} minutes of storm ${SEED} every device has the same conversation`,
  { timeout: TEST_MS, retry: 0 },
  async () => {
    const browser = await chromium.launch({ executablePath: chromiumPath(), args: CHROMIUM_ARGS });
    const network = await startOwnRelays();
    const arrive = async (name: string, who = name) =>
      StormDevice.arrive(name, member(who).nsec, await network.openDevice(browser));
    try {
      const devices = await Promise.all(PEOPLE.map((name) => arrive(name)));
      const written: WrittenMessage[] = [];
      for (const [at, turn] of planStorm(SEED, TURNS, devices.length, network.relays.length).entries()) {
        log(`turn ${at + 1} of ${TURNS}`, turn);
        const over = sleep(TURN_MS);
        for (const [index, relay] of network.relays.entries()) applyFault(relay, turn.relays[index]!);
        const own = await Promise.all(devices.map((device, index) => device.takeTurn(turn.devices[index]!)));
        written.push(...own.flat());
        await over;
        await Promise.all(devices.map((device) => device.makeRoom()));
      }

      for (const relay of network.relays) relay.script();
      await Promise.all(devices.map((device) => device.comeOnline()));
      devices.push(await arrive('a new device', 'alice'));
      const read = async () =>
        new Map(await Promise.all(devices.map(async (device) => [device.name, await device.stored()] as const)));
      const faults = async () => {
        const found = findFaults(written, await read(), await Promise.all(network.relays.map(textsOn)));
        log(`${found.length} faults`, found);
        return found;
      };
      await expect.poll(faults, { timeout: CALM_MS, interval: 2_000 }).toEqual([]);

      const conversation = [...(await read()).values()][0]!.map(({ text }: StormMessage) => text);
      for (const device of devices) {
        await expect.poll(() => device.shown(conversation[0]!), { timeout: CALM_MS }).toEqual(conversation);
      }
    } finally {
      await browser.close();
      await network.close();
    }
  },
);

/** What a member can read there. */
async function textsOn({ events }: TestRelay): Promise<string[]> {
  const group = channelStream('chat');
  return events.flatMap((event) => {
    if (event.pubkey !== group.pk) return [];
    try {
      return openStreamRumor(event, group).content;
    } catch {
      return [];
    }
  });
}

const log = (...words: unknown[]) => {
  if (process.env.STORM_LOG)
    console.log(...words.map((word) => (typeof word === 'string' ? word : JSON.stringify(word))));
};
