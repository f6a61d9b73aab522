// Three users write to each other while everything around them fails. `npm run storm -- --seed 7 --minutes 10` runs it
// longer, or repeats a run.
import { setTimeout as sleep } from 'node:timers/promises';
import { chromium } from 'playwright-core';
import { test } from 'vitest';
import { CHROMIUM_ARGS, chromiumPath } from '../chromium.ts';
import { startOwnRelays } from '../e2e/support/own-relays.ts';
import { member } from '../e2e/support/steps.ts';
import { CALM_MS, expectOneConversation, log } from './compare-devices.ts';
import { planStorm } from './plan-storm.ts';
import { applyFault } from './relay-faults.ts';
import { StormDevice, type WrittenMessage } from './storm-device.ts';

const SEED = Number(process.env.STORM_SEED ?? 7);
const MINUTES = Number(process.env.STORM_MINUTES ?? 2);
/** Long enough for the app's send limit to allow all messages of a turn. */
const TURN_MS = 6_000;
const TURNS = Math.round((MINUTES * 60_000) / TURN_MS);
const PEOPLE = ['alice', 'bob', 'owner'];

/**
 * Allows a minute for each turn, ten times its planned length, since reopening a crashed page can
 * take long. The default two minutes give 20 turns and so 20 minutes, plus twice the calm time.
 */
const TEST_MS = TURNS * 60_000 + CALM_MS * 2;

test(
  `after ${MINUTES} minutes of storm ${SEED} every device has the same conversation`,
  { timeout: TEST_MS, retry: 0 },
  async () => {
    const browser = await chromium.launch({ executablePath: chromiumPath(), args: CHROMIUM_ARGS });
    const network = await startOwnRelays();
    // The label and the account are separate, because the device added at the end signs in as
    // alice under a name of its own.
    const arrive = async (name: string, who = name) =>
      StormDevice.arrive(name, member(who).nsec, await network.openDevice(browser));
    try {
      const devices = await Promise.all(PEOPLE.map((name) => arrive(name)));
      const written: WrittenMessage[] = [];
      for (const [at, turn] of planStorm(SEED, TURNS, devices.length, network.relays.length).entries()) {
        log(`turn ${at + 1} of ${TURNS}`, turn);
        // Started before the work, so a turn lasts at least this long, and one that overruns is
        // followed by the next without a pause.
        const timeUp = sleep(TURN_MS);
        for (const [index, relay] of network.relays.entries()) applyFault(relay, turn.relays[index]!);
        const own = await Promise.all(devices.map((device, index) => device.takeTurn(turn.devices[index]!)));
        // Appended device by device, so within a turn the messages aren't in order of time.
        written.push(...own.flat());
        await timeUp;
        // Only the full disk ends here. A wrong clock stays until a later turn sets another one.
        await Promise.all(devices.map((device) => device.makeRoom()));
      }

      await expectOneConversation(network, devices, written, () => arrive('a new device', 'alice'));
    } finally {
      await browser.close();
      await network.close();
    }
  },
);
