// The program with third-party relays and a third-party media server.
import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey } from 'nostr-tools/pure';
import type { Browser } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest';
import { needs } from '../../real-servers.ts';
import { openBrowser } from '../support/open-browser.ts';
import { type RelayPlan, startRealNetwork } from '../support/real-network.ts';
import { showSignerCode, startRealSigner } from '../support/real-signer.ts';
import { enterKey, mainChat } from '../support/steps.ts';
import { arrive, ban, messageOf, say, walkRoad } from '../support/walk-road.ts';

/** A new device first loads everything from the relays. */
const FIRST_VISIT_MS = 20_000;

let browser: Browser;
beforeAll(async () => {
  browser = await openBrowser();
});
afterAll(() => browser.close());

async function start(...plans: readonly RelayPlan[]) {
  const network = await startRealNetwork(plans);
  onTestFinished(async () => {
    await Promise.all(browser.contexts().map((device) => device.close()));
    await network.close();
  });
  return network;
}

describe('on relays that other people wrote', needs('nostr-rs-relay', 'rnostr', 'blossom-rs'), () => {
  test.each<[string, ...RelayPlan[]]>([
    ['one of two asks for logins', ['nostr-rs-relay', {}], ['nostr-rs-relay', { logins: 'asked' }]],
    ['both ask for logins', ['nostr-rs-relay', { logins: 'asked' }], ['nostr-rs-relay', { logins: 'asked' }]],
    ['nobody is asked for a login', ['rnostr', {}]],
    ['everybody is asked for a login', ['rnostr', { logins: 'asked' }]],
    ['nobody reads without a login', ['rnostr', { logins: 'wanted' }]],
  ])('somebody walks from the invite to the day after where %s', async (_, ...plans) => {
    await walkRoad(browser, await start(...plans), (page) => enterKey(page, nsecEncode(generateSecretKey())));
  });

  test.each([
    ['its address', false],
    ['the code on the screen', true],
  ])('the same way with a signer elsewhere, by %s', needs('remote-signer'), async (_, hasCode) => {
    const network = await start(['rnostr', {}]);
    await walkRoad(browser, network, async (page) => {
      const account = nsecEncode(generateSecretKey());
      const code = hasCode ? await showSignerCode(page) : undefined;
      const { address } = await startRealSigner(account, network.relays[0]!, code);
      if (!hasCode) await enterKey(page, address);
    });
  });

  test('whoever comes back reads and writes at once, although the relay counts what it is asked', async () => {
    const network = await start(['nostr-rs-relay', { logins: 'asked', isLimited: true }]);
    const comeBack = async (name: string) => {
      const visit = await arrive(browser, network, name);
      await visit.waitForTimeout(FIRST_VISIT_MS);
      const page = await visit.context().newPage();
      await visit.close();
      await page.goto(mainChat());
      await page.getByRole('textbox', { name: 'Message #Chat' }).waitFor();
      return page;
    };
    const [alice, bob] = await Promise.all([comeBack('alice'), comeBack('bob')]);
    for (const [text, from, to] of [
      ['Is anybody there?', alice, bob],
      ['I am.', bob, alice],
    ] as const) {
      await say(text, from, from);
      const sentMs = Date.now();
      await messageOf(to, text).first().waitFor();
      expect(Date.now() - sentMs).toBeLessThan(5_000);
    }
  });

  test('the owner reads that a relay of short messages is too small', async () => {
    const owner = await arrive(browser, await start(['rnostr', { maxChars: 4_096 }]), 'owner');
    // The notice disappears after a few seconds.
    await Promise.all([owner.getByText("can't keep this community's keys").waitFor(), ban(owner, 'Greta')]);
  });
});
