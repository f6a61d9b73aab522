// Chatting over Bluetooth without a network. Nothing of it may remain on the device afterwards.
import type { BrowserContextOptions, Page } from 'playwright-core';
import { expect, inject, test } from 'vitest';
import { scriptedRadio } from '#src/apps/mesh/scripted-radio.fixture.ts';
import { installPhoneShell } from '#src/core/native/scripted-phone-shell.ts';
import { everythingStored } from '../support/everything-stored.ts';
import { DESK, openMemberPages, PHONE } from '../support/member-pages.ts';
import { member, pageFaults, signIn } from '../support/steps.ts';

/**
 * Only `openPage` is needed: each device has to get its scripted radio before the member signs in,
 * which `arrive` below takes care of.
 */
const { openPage } = openMemberPages();

/** Connects the simulated radios of all devices that join. */
function openAir() {
  // Holds the pages that receive packets. `heard` keeps each packet sent by any device, so the
  // test can examine them all at the end.
  const pages: Page[] = [];
  const heard: { readonly nickname: string }[] = [];
  return {
    heard,
    async arrive(name: string, peerID: string, options: BrowserContextOptions, theme = 'dark'): Promise<Page> {
      const page = await openPage(options);
      const context = page.context();
      // Browser contexts can't reach each other, so the packets pass through the test process: a
      // page calls this function, which forwards them to the others.
      await context.exposeFunction('sayInAir', async (packet: { readonly nickname: string }) => {
        heard.push(packet);
        // Leaves out the sender's whole context, so a device doesn't receive its own packets.
        const others = pages.filter((other) => other.context() !== context);
        await Promise.all(others.map((other) => other.evaluate(`hearFromAir(${JSON.stringify(packet)})`)));
      });
      // The two functions are inserted as source text, so they can't use anything imported in
      // their own modules. The radio's callback mentions `shell` before its declaration, which
      // works as long as no event is emitted until the script's last line has run.
      await context.addInitScript(`
        const installPhoneShell = ${installPhoneShell.toString()};
        const scriptedRadio = ${scriptedRadio.toString()};
        const air = { onmessage: null, postMessage: (packet) => void sayInAir(packet) };
        globalThis.hearFromAir = (data) => air.onmessage({ data });
        const BluetoothMesh = scriptedRadio('${peerID}', air, (...event) => shell.emit('BluetoothMesh', ...event));
        const shell = installPhoneShell('android', { BluetoothMesh });
      `);
      await signIn(page, member(name).nsec);
      await page.evaluate((chosen) => {
        // The settings are stored under the active account's public key, so this has to follow the
        // login. The stored values are kept and only the theme is replaced; the navigation below
        // then loads it.
        const key = `ostrel:app-config:${localStorage.getItem('ostrel:active-pubkey')}`;
        localStorage.setItem(key, JSON.stringify({ ...JSON.parse(localStorage.getItem(key) ?? '{}'), theme: chosen }));
      }, theme);
      await page.goto(`${inject('network').app}/mesh`);
      // A page joins the air only after the mesh page has loaded, so earlier packets aren't passed
      // to it.
      pages.push(page);
      return page;
    },
  };
}

const box = (page: Page) => page.getByRole('textbox', { name: /^Message / });
const row = (page: Page, text: string) => page.getByRole('article').filter({ hasText: text });
async function say(page: Page, text: string): Promise<void> {
  await box(page).fill(text);
  await box(page).press('Enter');
}

test('two users in range exchange messages under anonymous names, and nothing is stored on the device', async () => {
  const air = openAir();
  // The first four characters of the peer ID reappear in the shown name: "a1a1000000000a11"
  // becomes "anona1a1". Alice gets the light theme and Bob the default dark one, so the
  // accessibility checks below cover both.
  const alice = await air.arrive('alice', 'a1a1000000000a11', DESK, 'light');
  await alice.getByRole('main').getByRole('button', { name: 'Turn on mesh chat' }).click();
  const bob = await air.arrive('bob', 'b0b0000000000b0b', PHONE);
  await bob.getByRole('button', { name: 'Turn on mesh chat' }).tap();

  await alice.getByRole('button', { name: 'nearby mesh' }).click();
  await alice.getByRole('button', { name: 'anonb0b0' }).waitFor();
  await bob.getByRole('button', { name: 'nearby mesh' }).tap();
  await say(alice, 'Is the tunnel long?');
  await row(bob, 'Is the tunnel long?').waitFor();

  // With the keyboard: Enter picks a mention from the list without sending the message.
  await box(alice).fill('Ask ');
  // Typed key by key after the existing text, because another `fill` would replace it.
  await box(alice).pressSequentially('@b0');
  await alice.getByRole('option', { name: 'anonb0b0' }).waitFor();
  await box(alice).press('Enter');
  await box(alice).pressSequentially('then');
  await box(alice).press('Enter');
  await row(bob, 'Ask @anonb0b0 then').waitFor();
  await say(alice, '/poll');
  await alice.getByText("/poll isn't available here.").waitFor();
  // Clears the refused command from the box. The next line makes sure that it wasn't posted as an
  // ordinary message.
  await box(alice).fill('');
  expect(await row(alice, '/poll').count()).toBe(0);

  await row(bob, 'Is the tunnel long?').getByRole('button', { name: 'anona1a1' }).tap();
  await bob.getByRole('button', { name: 'Message', exact: true }).tap();
  await bob.getByRole('textbox', { name: 'Message anona1a1…' }).fill('Two more bends');
  await bob.getByRole('button', { name: 'Send message' }).tap();
  await alice.getByRole('button', { name: 'anonb0b0' }).first().click();
  await row(alice, 'Two more bends').waitFor();
  // Leaves an unfinished private message behind when the conversation changes. The storage check
  // at the end covers this draft as well as the sent texts.
  await box(alice).fill('Never sent');
  await alice.getByRole('button', { name: 'nearby mesh' }).click();
  await alice.getByRole('button', { name: 'Show nearby' }).click();
  expect(await pageFaults(alice)).toEqual([]);
  expect(await pageFaults(bob)).toEqual([]);

  // Keeps only the nicknames that don't start with "anon", so a failure shows the names that went
  // out.
  expect(air.heard.map(({ nickname }) => nickname).filter((name) => !name.startsWith('anon'))).toEqual([]);
  for (const page of [alice, bob]) {
    // The peer IDs are searched for along with the texts, since they too would show that the mesh
    // chat had been used.
    expect(await everythingStored(page)).not.toMatch(/tunnel long|bends|Never sent|a1a1000000000a11|b0b0000000000b0b/);
  }
});

test('without a network, the app opens the mesh chat', async () => {
  const page = await openAir().arrive('ines', '1e50000000001e50', PHONE);
  // Only changes what the browser reports; the connection itself still works, so the app can be
  // loaded. The script takes effect with the next navigation.
  await page.addInitScript(() => Object.defineProperty(navigator, 'onLine', { get: () => false }));
  // The device is already on the mesh page, so the test first goes to the start address. Reaching
  // `/mesh` again must then be the app's own doing.
  await page.goto(inject('network').app);
  await page.waitForURL('**/mesh');
  await page.getByRole('heading', { name: 'Mesh' }).waitFor();
});
