// Sharing into a conversation from other programs, and forwarding from other conversations.
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex } from '@noble/hashes/utils.js';
import type { Browser, BrowserContext, Locator, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, inject, test } from 'vitest';
import { installPhoneShell } from '#src/core/native/scripted-phone-shell.ts';
import { drawPortrait } from '../../network/portrait.ts';
import { fixedBytes } from '../../network/seed-members.ts';
import { openBrowser } from '../support/open-browser.ts';
import { publish } from '../support/publish.ts';
import { enterKey, member, openLogin, signIn } from '../support/steps.ts';
import { writeMessages } from '../support/written-messages.ts';

let browser: Browser;
/**
 * Each context that openDevice makes is recorded here, so a test never has to close its own
 * devices, even when it fails halfway.
 */
const devices: BrowserContext[] = [];
beforeAll(async () => {
  browser = await openBrowser();
});
afterAll(() => browser.close());
afterEach(async () => {
  // Calling splice(0) returns the contexts and empties the list in one step, so the next test
  // starts with none and no context is closed twice. The browser itself stays open until afterAll.
  await Promise.all(devices.splice(0).map((device) => device.close()));
});

/**
 * A context has its own storage, so two members can be signed in side by side. The caller must
 * decide about service workers, because one test needs them and the other devices are opened
 * without.
 */
async function openDevice(options: { serviceWorkers: 'allow' | 'block' }): Promise<BrowserContext> {
  // With the permission granted, no question covers the page.
  const device = await browser.newContext({ reducedMotion: 'reduce', permissions: ['notifications'], ...options });
  // This limit covers the actions and waits on pages of this context. The expect.poll calls don't
  // use it, because they keep Vitest's own timeout.
  device.setDefaultTimeout(40_000);
  devices.push(device);
  return device;
}

async function arrive(name: string): Promise<Page> {
  const page = await (await openDevice({ serviceWorkers: 'block' })).newPage();
  await signIn(page, member(name).nsec);
  return page;
}

const conversation = (page: Page) => page.getByRole('region', { name: 'Messages' });
/**
 * The text may match anywhere in a message, so the tests put Date.now() into what they write.
 * Otherwise the locator could find several messages, and a click on it would fail.
 */
const messageOf = (page: Page, text: string) => conversation(page).getByRole('article').filter({ hasText: text });
const trayOf = (page: Page) => page.getByRole('list', { name: 'Attachments' }).getByRole('listitem');
const choose = (page: Page, name: string) => page.getByRole('option', { name }).click();
const send = (page: Page) => page.getByRole('button', { name: 'Send message' }).click();

/**
 * The expression is anchored at the start, because a plain string would match anywhere in a link's
 * name. What follows the channel's name is left open, and the first of several matching links is
 * taken.
 */
const openChannel = (page: Page, name: string) =>
  page
    .getByRole('link', { name: new RegExp(`^${name}`) })
    .first()
    .click();

/** Posts the form that the browser sends when the user picks this program in the system's share sheet. */
async function shareInto(page: Page, texts: Record<string, string>, files: readonly Picked[]): Promise<void> {
  // Any static file of the site will do, because the program itself must be closed.
  await page.goto(`${inject('network').app}/robots.txt`);
  // The function runs inside the page and can't see variables of the test, so the texts are handed
  // over as an argument.
  await page.evaluate((fields) => {
    const form = document.createElement('form');
    Object.assign(form, { action: '/share', method: 'post', enctype: 'multipart/form-data' });
    // An extra entry named "files" joins the texts, so { title, text, url } becomes four inputs:
    // three for text and one for files.
    const inputs = Object.entries({ ...fields, files: '' }).map(([name, value]) => {
      const input = document.createElement('input');
      const isFiles = name === 'files';
      // For the file input the last argument is false, which Object.assign skips. This matters
      // because a browser refuses a script that sets a non-empty value on a file input.
      return Object.assign(input, { name, type: isFiles ? 'file' : 'text', multiple: isFiles }, !isFiles && { value });
    });
    // A button without a type submits its form. Replacing the whole body leaves one button and one
    // file input, so the two short selectors below can't match anything else.
    form.append(...inputs, document.createElement('button'));
    document.body.replaceChildren(form);
  }, texts);
  await page.locator('input[type=file]').setInputFiles([...files]);
  // The click leaves the page with a real form post, so the caller has to wait for what the
  // program shows next.
  await page.locator('button').click();
}

/**
 * The shape that Playwright's setInputFiles takes for files that exist only in memory.
 */
interface Picked {
  readonly name: string;
  readonly mimeType: string;
  readonly buffer: Buffer;
}

/**
 * Fills a canvas with one colour, which also names the file: "teal" becomes teal.png. At 640 by
 * 480 the picture is well above the 100 pixels of width that countPictures asks for.
 */
async function drawPicture(page: Page, color: string): Promise<Picked> {
  const url = await page.evaluate((fill) => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 640, height: 480 });
    const context = canvas.getContext('2d')!;
    context.fillStyle = fill;
    context.fillRect(0, 0, 640, 480);
    return canvas.toDataURL('image/png');
  }, color);
  // A data URL has a short header, a comma and then the content in base64, so the bytes start
  // right after the first comma.
  const buffer = Buffer.from(url.slice(url.indexOf(',') + 1), 'base64');
  return { name: `${color}.png`, mimeType: 'image/png', buffer };
}

/** Some pictures are drawn on a canvas. */
const countPictures = (message: Locator) =>
  message
    .locator('img, canvas')
    .evaluateAll(
      (all) =>
        all.filter(
          (one) => (one instanceof HTMLImageElement ? one.naturalWidth : (one as HTMLCanvasElement).width) > 100,
        ).length,
    );

test('content shared by another app can be checked and sent to a channel, and forwarded from there', async () => {
  const bob = await arrive('bob');
  const device = await openDevice({ serviceWorkers: 'allow' });
  const page = await device.newPage();
  await signIn(page, member('alice').nsec);
  // Registration goes on in the background after the login. Without this wait the page could be
  // closed before a service worker is active for the share that follows.
  await page.evaluate(async () => {
    await navigator.serviceWorker.ready;
  });
  // Drawing needs a page with a canvas, so it has to happen before this one is closed.
  const pictures = await Promise.all(['teal', 'maroon', 'olive'].map((color) => drawPicture(page, color)));
  const plan = { name: 'plan of the roof.txt', mimeType: 'text/plain', buffer: Buffer.from('Up, then left') };
  await page.close();

  const opened = await device.newPage();
  const words = `Before the rain ${Date.now()}`;
  const link = 'https://roofs.example/tight';
  await shareInto(opened, { title: 'Before', text: words, url: link }, [...pictures, plan]);
  await opened.getByRole('heading', { name: 'Share to…' }).waitFor();
  await opened.getByText(plan.name).waitFor();
  // The file names must appear again after a reload, which shows that the share isn't held only in
  // the memory of the page that received it.
  await opened.reload();
  for (const { name } of [...pictures, plan]) await opened.getByText(name).waitFor();
  await choose(opened, 'show-and-tell');

  const box = opened.getByRole('textbox', { name: 'Message #show-and-tell' });
  // Only items that aren't marked busy are counted, so the count reaches 4 (three pictures and the
  // text file) when the last one is ready.
  await expect.poll(() => trayOf(opened).and(opened.locator(':not([aria-busy])')).count()).toBe(4);
  // The text and the link stand on two lines, and the shared title "Before" gets no line of its
  // own.
  expect(await box.inputValue()).toBe(`${words}\n${link}`);
  await openChannel(bob, 'show-and-tell');
  // Choosing a channel must only fill the composer. Bob sees nothing until the message is sent.
  expect(await messageOf(bob, words).count()).toBe(0);
  await send(opened);
  const received = messageOf(bob, words);
  await received.getByText(plan.name).waitFor();
  // An image has a natural width of 0 until it is loaded, so the count is polled until all three
  // have arrived.
  await expect.poll(() => countPictures(received)).toBe(3);

  // Bob forwards it to a channel where the others haven't seen it.
  await received.click({ button: 'right' });
  await bob.getByRole('menuitem', { name: 'Forward message' }).click();
  await bob.getByRole('heading', { name: 'Forward to…' }).waitFor();
  await choose(bob, 'weather-pictures');
  await bob.getByRole('textbox', { name: 'Message #weather-pictures' }).waitFor();
  // The four attachments have to come along with the forwarded text, without being picked again.
  await expect.poll(() => trayOf(bob).count()).toBe(4);
  await send(bob);
  await openChannel(opened, 'weather-pictures');
  const forwarded = messageOf(opened, words);
  // Pictures are only rendered near the visible part of the page.
  await forwarded.getByText(plan.name).scrollIntoViewIfNeeded();
  await expect.poll(() => countPictures(forwarded)).toBe(3);
});

test('a forwarded message keeps its emoji and does not name its author, and forwarding can be cancelled', async () => {
  const said = `will hold, ${Date.now()}`;
  // The file is named by the SHA-256 of its bytes. Drawing the portrait again from the same seed
  // gives the same bytes, and so the name under which the media server can have it.
  const picture = bytesToHex(sha256(drawPortrait(bytesToHex(fixedBytes('mast')))));
  const tags = [['emoji', 'mast', `${inject('network').media[0]}/${picture}.png`]];
  // The message is written without the program's pages, so that its emoji tag is exactly known.
  // Yuki signs in only after it is on the relays.
  const [wrap] = await writeMessages('noticeboard', [{ text: `The :mast: ${said}`, tags, ms: Date.now() }], 'alice');
  for (const relay of inject('network').relays) await publish(relay, wrap!);
  const yuki = await arrive('yuki');
  await openChannel(yuki, 'noticeboard');
  const forward = async () => {
    await messageOf(yuki, said).click({ button: 'right' });
    await yuki.getByRole('menuitem', { name: 'Forward message' }).click();
  };
  // The first attempt is dismissed and the second goes through, so a cancelled forward must leave
  // the menu and the dialog usable.
  await forward();
  await yuki.getByRole('button', { name: 'Dismiss' }).click();
  await forward();
  await choose(yuki, 'show-and-tell');
  const box = yuki.getByRole('textbox', { name: 'Message #show-and-tell' });
  await expect.poll(() => box.inputValue()).toContain(said);
  await send(yuki);
  // Yuki's page now shows show-and-tell, so the same text finds the forwarded copy and not Alice's
  // original in noticeboard.
  const sent = messageOf(yuki, said);
  await sent.getByRole('img', { name: ':mast:' }).waitFor();
  expect(await sent.textContent()).not.toContain('Alice');
});

test('links and shares on a phone are opened after the login, while the app runs, and when it starts', async () => {
  const device = await openDevice({ serviceWorkers: 'block' });
  const feed = `/c/${inject('network').communityId}/all`;
  // The script runs in every page of this device before the page's own code, so the second page
  // gets the launch link too. The shell function travels as source text and can't use anything
  // from this module. One share can wait at a time: peekShare only looks at it, while checkShare
  // hands it over and clears it. With nothing waiting, the spread adds nothing and pending stays
  // false.
  await device.addInitScript(`
    const installPhoneShell = ${installPhoneShell.toString()};
    let waiting;
    const shell = installPhoneShell('android', {
      App: { getLaunchUrl: () => ({ url: 'ostrel://open${feed}' }) },
      ShareTarget: {
        peekShare: () => ({ pending: waiting !== undefined, shortcutId: waiting?.shortcutId }),
        checkShare: () => {
          const taken = waiting;
          waiting = undefined;
          return { pending: taken !== undefined, subject: '', files: [], ...taken };
        },
      },
    });
    globalThis.shareFromPhone = (share) => {
      waiting = share;
      shell.emit('ShareTarget', 'shareReceived', {});
    };
  `);
  const page = await device.newPage();
  await openLogin(page);
  await enterKey(page, member('alice').nsec);
  // The launch link points at the feed, and it has to be followed even though the login came in
  // between.
  await page.waitForURL(`**${feed}`);

  // The share is written into the expression as JSON, which is also a valid JavaScript literal, so
  // quotes in a text can't break it.
  const share = (content: object) => page.evaluate(`shareFromPhone(${JSON.stringify(content)})`);
  await share({ text: 'Who has the ladder?' });
  await page.getByRole('heading', { name: 'Share to…' }).waitFor();
  await page.getByText('Who has the ladder?').waitFor();
  await choose(page, 'antennas');
  const box = page.getByRole('textbox', { name: 'Message #antennas' });
  await expect.poll(() => box.inputValue()).toBe('Who has the ladder?');
  // The path of the open channel serves as the shortcut of the next share. Going back first means
  // that the composer can only return because the share led there, with no channel chosen by hand.
  const shortcutId = new URL(page.url()).pathname;
  await page.goBack();
  await share({ text: 'And the rope?', shortcutId });
  // The first text was never sent, so it is still there as a draft, and the second one is added on
  // a new line.
  await expect.poll(() => box.inputValue()).toBe('Who has the ladder?\nAnd the rope?');

  // A new page in the same context keeps the login, so this start goes straight to the launch
  // link.
  const startedAgain = await device.newPage();
  await startedAgain.goto(inject('network').app);
  await startedAgain.waitForURL(`**${feed}`);
});
