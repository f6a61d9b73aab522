// A site's community moves to other relays, and the former ones shut down for good.
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey } from 'nostr-tools/pure';
import type { Page } from 'playwright-core';
import { expect, inject, onTestFinished, test } from 'vitest';
import { EDITION, STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import { DM_RELAY_LIST_KIND } from '#src/accounts/lists/dm-relays/dm-relay-list.ts';
import { closeClients, openClient } from '../../network/plain-client.ts';
import { seededCommunity } from '../../network/seed-community.ts';
import { LAST_WORDS } from '../../network/seed-conversation.ts';
import { memberNamed } from '../../network/seed-members.ts';
import { startRealRelay } from '../../real-relays.ts';
import { needs } from '../../real-servers.ts';
import { Attacker, nameOf } from '../../storm/locked-out/attacker.ts';
import { ban } from '../support/callers.ts';
import { openBrowser } from '../support/open-browser.ts';
import { changeSettings, openDeviceOn } from '../support/own-relays.ts';
import { startRealNetwork } from '../support/real-network.ts';
import { enterKey, mainChat, member, openLogin, signIn } from '../support/steps.ts';
import { messageOf, say, sendDm } from '../support/walk-road.ts';

/** A new device first loads everything from the relays. */
const FIRST_VISIT_MS = 20_000;

const OPTIONS = { ...needs('nostr-rs-relay', 'blossom-rs'), timeout: 600_000 };

test('everybody comes along, also who was away', OPTIONS, async () => {
  const browser = await openBrowser();
  const former = await startRealNetwork([
    ['nostr-rs-relay', {}],
    ['nostr-rs-relay', {}],
  ]);
  const next = await Promise.all([startRealRelay('nostr-rs-relay'), startRealRelay('nostr-rs-relay')]);
  onTestFinished(async () => {
    closeClients();
    await browser.close();
    await Promise.all([former, ...next].map((server) => server.close()));
  });
  const urls = next.map(({ url }) => url);
  const { applicationForm } = former;
  const places = { ...former.places, applicationForm, relays: [...former.relays, ...urls] };
  const settings = { before: { ...places, asked: former.relays }, after: { ...places, asked: urls } };
  const wrapsOn = async (url: string) =>
    new Map((await (await openClient(url)).query({ kinds: [STREAM_WRAP_KIND] })).map((event) => [event.id, event]));
  const arrive = async (name: string): Promise<Page> => {
    const page = await (await openDeviceOn(browser, settings.before)).newPage();
    await signIn(page, member(name).nsec);
    await messageOf(page, LAST_WORDS).first().waitFor();
    return page;
  };
  const [owner, alice, greta] = await Promise.all([arrive('owner'), arrive('alice'), arrive('greta')]);
  await greta.waitForTimeout(FIRST_VISIT_MS);
  await greta.goto('about:blank');
  const known = [...(await wrapsOn(former.relays[0]!)).values()];

  await ban(owner, 'Bob');
  const openRelays = async () => {
    await owner.goto(`${inject('network').app}/c/${inject('network').communityId}/settings`);
    await owner.getByRole('button', { name: 'Network' }).click();
    await owner.getByRole('button', { name: 'Edit relays' }).click();
  };
  await openRelays();
  for (const url of urls) {
    await owner.getByRole('textbox', { name: 'Add relay' }).fill(url);
    await owner.keyboard.press('Enter');
  }
  for (const url of former.relays) await owner.getByRole('button', { name: `Remove ${url}` }).click();
  await owner.getByRole('button', { name: 'Save relays' }).click();
  await owner.getByRole('alertdialog').getByRole('button', { name: 'Continue' }).click();
  await owner.getByText('Relays updated').first().waitFor({ timeout: 120_000 });

  for (const page of [owner, alice]) {
    await changeSettings(page.context(), settings.after);
    await page.goto(mainChat());
  }
  const authors = ['owner', 'alice'].map((name) => member(name).pubkey);
  const haveMoved = async () =>
    (await (await openClient(urls[0]!)).query({ kinds: [DM_RELAY_LIST_KIND], authors })).length;
  await expect.poll(haveMoved, { timeout: 120_000, interval: 1_000 }).toBe(2);
  await former.stopRelays();

  // The banned organiser still has the former keys, and uses them on the new relays.
  const community = seededCommunity(former.relays);
  const organiser = new Attacker(community, nameOf(memberNamed('bob').secretKey), [], known);
  const trap = JSON.stringify({ name: 'Ostrel', relays: ['ws://localhost:9'] });
  const edition = await organiser.edition(EDITION.metadata, community.id, trap);
  for (const url of urls) expect(await (await openClient(url)).publish(edition)).toBe('taken');

  await changeSettings(greta.context(), settings.after);
  await greta.goto(mainChat());
  await say('We have moved.', owner, greta);
  await say('I have found you.', greta, owner);

  await sendDm(alice, owner);
  await owner.goBack();
  for (const page of [alice, owner]) {
    await messageOf(page, 'Behind the door.').first().waitFor();
    await page.locator('article[aria-busy]').first().waitFor({ state: 'detached' });
    expect(await page.getByText('Failed to send.').count()).toBe(0);
  }
  await owner.goto(mainChat());

  const newcomer = await (await openDeviceOn(browser, settings.after)).newPage();
  await openLogin(newcomer);
  await enterKey(newcomer, nsecEncode(generateSecretKey()));
  await newcomer.getByLabel('How do you feel about heights?').fill('I like to look down');
  await newcomer.getByRole('checkbox').click();
  await newcomer.getByRole('button', { name: 'I accept' }).click();
  await newcomer.getByRole('button', { name: 'Send' }).click();
  await owner.getByRole('button', { name: /Community menu/ }).click();
  await owner.getByRole('button', { name: 'Moderation' }).click();
  await owner.getByRole('button', { name: 'I like to look down' }).click();
  await owner.getByRole('button', { name: 'Approve' }).click();
  await newcomer.getByRole('textbox', { name: 'Message #Chat' }).waitFor();

  const [whole, emptied] = next;
  await emptied.stop();
  for (const file of await readdir(emptied.folder)) if (file.includes('.db')) await rm(join(emptied.folder, file));
  await emptied.start();
  await openRelays();
  await owner.getByRole('button', { name: 'Save relays' }).click();
  await owner.getByText('Relays updated').first().waitFor({ timeout: 120_000 });
  const filled = await wrapsOn(emptied.url);
  const streams = new Set([...filled.values()].map(({ pubkey }) => pubkey));
  const ofCommunity = [...(await wrapsOn(whole.url)).values()].filter(({ pubkey }) => streams.has(pubkey));
  expect(ofCommunity.length).toBeGreaterThan(known.length / 2);
  expect(ofCommunity.filter(({ id }) => !filled.has(id))).toEqual([]);
});
