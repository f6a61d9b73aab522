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

/**
 * One browser serves all tests here; what separates them is the network that `start` sets up for
 * each and the devices it closes afterwards.
 */
let browser: Browser;
beforeAll(async () => {
  browser = await openBrowser();
});
afterAll(() => browser.close());

/**
 * The cleanup also runs when a test fails. It closes every context of the shared browser, so tests
 * in this file must not run at the same time. Pages close before the relays that they are
 * connected to.
 */
async function start(...plans: readonly RelayPlan[]) {
  const network = await startRealNetwork(plans);
  onTestFinished(async () => {
    await Promise.all(browser.contexts().map((device) => device.close()));
    await network.close();
  });
  return network;
}

describe('with third-party relays', needs('nostr-rs-relay', 'rnostr', 'blossom-rs'), () => {
  test.each<[string, ...RelayPlan[]]>([
    ['one of two relays asks for logins', ['nostr-rs-relay', {}], ['nostr-rs-relay', { logins: 'asked' }]],
    ['both relays ask for logins', ['nostr-rs-relay', { logins: 'asked' }], ['nostr-rs-relay', { logins: 'asked' }]],
    ['the relay asks for no logins', ['rnostr', {}]],
    ['the relay asks for logins', ['rnostr', { logins: 'asked' }]],
    ['the relay requires a login for reading', ['rnostr', { logins: 'wanted' }]],
  ])('a new user can join by an invite, chat and return later if %s', async (_, ...plans) => {
    // The key is created at sign-in, so no relay knows the user yet. `walkRoad` gets the way to
    // sign in as a callback, which is all that differs from the remote signer below.
    await walkRoad(browser, await start(...plans), (page) => enterKey(page, nsecEncode(generateSecretKey())));
  });

  test.each([
    ['the signer’s link', false],
    ['QR code', true],
  ])(
    'a new user with a remote signer can join, chat and return later after connecting by %s',
    needs('remote-signer'),
    async (_, hasCode) => {
      const network = await start(['rnostr', {}]);
      await walkRoad(browser, network, async (page) => {
        const account = nsecEncode(generateSecretKey());
        // The two ways run in opposite order. With a code, the page shows it first and the signer
        // starts with it; with a link, the signer starts first and its address is entered in the
        // page.
        const code = hasCode ? await showSignerCode(page) : undefined;
        const { address } = await startRealSigner(account, network.relays[0]!, code);
        if (!hasCode) await enterKey(page, address);
      });
    },
  );

  test('a returning member reads and writes without delay although the relay limits requests', async () => {
    const network = await start(['nostr-rs-relay', { logins: 'asked', isLimited: true }]);
    // The first visit fills the device's storage. The new page belongs to the same context, so it
    // opens as that of a returning member.
    const comeBack = async (name: string) => {
      const visit = await arrive(browser, network, name);
      await visit.waitForTimeout(FIRST_VISIT_MS);
      const page = await visit.context().newPage();
      await visit.close();
      await page.goto(mainChat());
      await page.getByRole('textbox', { name: 'Message #Chat' }).waitFor();
      return page;
    };
    // Both visits run side by side, so the long wait passes only once.
    const [alice, bob] = await Promise.all([comeBack('alice'), comeBack('bob')]);
    for (const [text, from, to] of [
      ['Is anybody there?', alice, bob],
      ['I am.', bob, alice],
    ] as const) {
      await say(text, from, from);
      // The clock starts after the writer's own page is done with `say`, so the five seconds cover
      // only the way to the other member.
      const sentMs = Date.now();
      await messageOf(to, text).first().waitFor();
      expect(Date.now() - sentMs).toBeLessThan(5_000);
    }
  });

  test('the owner is told if a relay accepts only messages that are too short for the community’s keys', async () => {
    // The limit applies from the start, so signing in must work within it; the ban is what leads
    // to the notice.
    const owner = await arrive(browser, await start(['rnostr', { maxChars: 4_096 }]), 'owner');
    // The notice disappears after a few seconds.
    await Promise.all([owner.getByText("can't keep this community's keys").waitFor(), ban(owner, 'Greta')]);
  });
});
