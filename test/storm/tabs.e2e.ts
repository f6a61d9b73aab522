// A user writes in two tabs of one browser, while relays fail and one of the tabs is closed from time to time.
import { setTimeout as sleep } from 'node:timers/promises';
import { chromium } from 'playwright-core';
import { test } from 'vitest';
import { CHROMIUM_ARGS, chromiumPath } from '../chromium.ts';
import { startOwnRelays } from '../e2e/support/own-relays.ts';
import { member } from '../e2e/support/steps.ts';
import { CALM_MS, expectOneConversation, log } from './compare-devices.ts';
import { planTabRounds } from './plan-storm.ts';
import { applyFault } from './relay-faults.ts';
import { StormDevice, type WrittenMessage } from './storm-device.ts';

const SEED = Number(process.env.STORM_SEED ?? 7);
const MINUTES = Number(process.env.STORM_MINUTES ?? 1);
/** Long enough for the app's send limit to allow one more message. */
const ROUND_MS = 3_000;
/**
 * The default minute gives 60,000 / 3,000 = 20 rounds, for each of which the time-out below allows
 * 30 seconds.
 */
const ROUNDS = Math.round((MINUTES * 60_000) / ROUND_MS);

test(
  `in ${ROUNDS} rounds of storm ${SEED} two tabs, of which one is often closed, lose and double nothing`,
  { timeout: ROUNDS * 30_000 + CALM_MS * 2, retry: 0 },
  async () => {
    const browser = await chromium.launch({ executablePath: chromiumPath(), args: CHROMIUM_ARGS });
    const network = await startOwnRelays();
    const arrive = async (name: string) =>
      StormDevice.arrive(name, member('alice').nsec, await network.openDevice(browser));
    try {
      const context = await network.openDevice(browser);
      const first = await StormDevice.arrive('one tab', member('alice').nsec, context);
      // Opened only after the first tab has signed in, because it shares that tab's browser
      // context and doesn't sign in itself.
      const tabs = [first, await StormDevice.openTab('the other tab', context)];
      const written: WrittenMessage[] = [];
      for (const round of planTabRounds(SEED, ROUNDS, tabs.length, network.relays.length)) {
        log('round', round);
        const timeUp = sleep(ROUND_MS);
        const { closing, relays, text, writer } = round;
        for (const [index, relay] of network.relays.entries()) applyFault(relay, relays[index]!);
        // If the writing tab is the one to be closed, it gets the time until then. With 400 ms,
        // `write` doesn't wait for the message to appear and marks it as one that may be lost.
        // From 1,000 ms on, or if this tab stays open, the message must last.
        written.push(await tabs[writer]!.write(text, closing?.tab === writer ? closing.afterMs : undefined));
        // Waits `afterMs`, closes the page and opens a new one in the same context. The device
        // object stays the same, so `tabs` remains valid for the comparison at the end.
        if (closing) await tabs[closing.tab]!.close(closing.afterMs);
        await timeUp;
      }
      await expectOneConversation(network, tabs, written, () => arrive('a new device'));
    } finally {
      await browser.close();
      await network.close();
    }
  },
);
