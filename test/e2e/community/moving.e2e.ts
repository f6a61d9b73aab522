// A community moves to other relays, and takes everything with it.
import type { Browser, BrowserContext, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, inject, test } from 'vitest';
import { startTestRelay, type TestRelay } from '../../network/relay.ts';
import { LAST_WORDS, PRIVATE_CHANNEL } from '../../network/seed-conversation.ts';
import { openBrowser } from '../support/open-browser.ts';
import { openDeviceOn, startOwnRelays } from '../support/own-relays.ts';
import { member, signIn } from '../support/steps.ts';

const WRAP_KIND = 1059;

let browser: Browser;
let own: Awaited<ReturnType<typeof startOwnRelays>>;
let next: TestRelay;
let devices: BrowserContext[];

beforeAll(async () => {
  browser = await openBrowser();
});
afterAll(() => browser.close());
beforeEach(async () => {
  devices = [];
  own = await startOwnRelays();
  next = await startTestRelay({ login: 'streams' });
});
afterEach(async () => {
  await Promise.all(devices.map((device) => device.close()));
  await Promise.all([own.close(), next.close()]);
});

async function openOwner(): Promise<Page> {
  const device = await openDeviceOn(browser, {
    relays: [...own.relays, next].map(({ url }) => url),
    // The account has its own lists on the first one.
    asked: [own.relays[0].url],
    media: [own.media.url],
    inviteUrl: own.inviteUrl,
  });
  devices.push(device);
  const page = await device.newPage();
  await signIn(page, member('owner').nsec);
  return page;
}

const pageOf = (place: string): string => `${inject('network').app}/c/${inject('network').communityId}/${place}`;
const wrapsOn = (relay: TestRelay) => relay.events.filter(({ kind }) => kind === WRAP_KIND);

test('the owner moves the community while one relay is dead, and a new device opens it from the new one alone', async () => {
  const [first, dead] = own.relays;
  const owner = await openOwner();
  await owner.getByText(LAST_WORDS).first().waitFor();
  dead.script({ down: true });
  await owner.goto(pageOf('history'));
  await owner.getByRole('button', { name: 'Run audit' }).click();
  await owner.getByText("Some relays didn't respond").waitFor();
  await owner.getByRole('button', { name: 'Run again' }).waitFor();
  await owner.getByRole('button', { name: 'Download HTML' }).waitFor();

  await owner.goto(pageOf('settings'));
  await owner.getByRole('button', { name: 'Network' }).click();
  await owner.getByRole('button', { name: 'Edit relays' }).click();
  await owner.getByRole('textbox', { name: 'Add relay' }).fill(next.url);
  await owner.keyboard.press('Enter');
  for (const { url } of own.relays) await owner.getByRole('button', { name: `Remove ${url}` }).click();
  const move = async () => {
    await owner.getByRole('button', { name: 'Save relays' }).click();
    await owner.getByRole('alertdialog').getByRole('button', { name: 'Continue' }).click();
  };
  next.script({ login: 'streams', refuseEvents: 'blocked: members only' });
  await move();
  await owner.getByText('No relay of the new list holds the whole history').waitFor();
  next.script();
  await move();
  await owner.getByText('Relays updated').first().waitFor();
  // Other communities stay.
  const streams = new Set(wrapsOn(next).map(({ pubkey }) => pubkey));
  const moved = new Set(wrapsOn(next).map(({ id }) => id));
  expect(wrapsOn(first).filter(({ id, pubkey }) => streams.has(pubkey) && !moved.has(id))).toEqual([]);

  // What the account itself has there stays; of the community nothing does.
  await expect.poll(async () => owner.getByText('Save relays').count()).toBe(0);
  const accounts = first.events.filter(({ kind }) => kind !== WRAP_KIND);
  first.clear();
  first.add(...accounts);
  const newDevice = await openOwner();
  await newDevice.getByText(LAST_WORDS).first().waitFor();
  await newDevice.getByRole('link', { name: PRIVATE_CHANNEL.name }).first().click();
  await newDevice.getByText(PRIVATE_CHANNEL.lines[1]!.text).first().waitFor();
});
