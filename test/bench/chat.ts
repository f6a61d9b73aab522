// The built app on its own local network, with members who are signed in and have the main chat open.
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { toEventRecord } from '#src/core/store/event-layout.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { CHROMIUM_ARGS, chromiumPath } from '../chromium.ts';
import { freePortBase } from '../e2e/support/free-port-base.ts';
import { startNetwork } from '../network/network.ts';
import { writeMessage } from './write-message.ts';

let chat: ReturnType<typeof startChat> | undefined;
export const openChat = () => (chat ??= startChat());

async function startChat() {
  const portBase = await freePortBase();
  const network = await startNetwork({ portBase, app: 'built' });
  process.on('exit', () => rmSync(join('.local', String(portBase)), { recursive: true, force: true }));
  const args = [...CHROMIUM_ARGS, '--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream'];
  return { network, browser: await chromium.launch({ executablePath: chromiumPath(), args }) };
}

/** Long, because the machine may be busy. */
const PATIENCE_MS = 120_000;

const BATCH = 250;
/** The pause between two letters. */
const TYPING_MS = 100;

/** After this time, a page has finished the work of its start. */
export const SETTLED_MS = 3_000;

/** Signs in on a new device and opens the main chat. */
export async function arrive(name: string): Promise<Page> {
  const page = await openDevice();
  await signIn(page, name);
  await page.getByRole('region', { name: 'Messages' }).getByRole('article').first().waitFor();
  await page.getByRole('textbox', { name: 'Message #Chat' }).waitFor();
  return page;
}

export async function openDevice(): Promise<Page> {
  const { browser } = await openChat();
  const page = await (await browser.newContext({ serviceWorkers: 'block' })).newPage();
  page.setDefaultTimeout(PATIENCE_MS);
  await page.addInitScript(markMessages);
  return page;
}

/** Opens the app and signs in, without waiting for the chat. */
export async function signIn(page: Page, name: string): Promise<void> {
  const { network } = await openChat();
  const member = network.info.members.find((each) => each.name === name);
  await page.goto(network.info.app);
  await page.getByRole('button', { name: 'Enter OSTREL' }).click();
  await page.getByLabel('Secret key or bunker URI').fill(member?.nsec ?? '');
  await page.keyboard.press('Enter');
}

/** The relay that requires no login. */
export const relayUrl = async (): Promise<string> => (await openChat()).network.relays[0].url;

/**
 * A page with nothing but a file of the app's site. It needs the site's origin: browsers don't let other pages connect
 * to relays on this machine.
 */
export async function emptyPage(): Promise<Page> {
  const { browser, network } = await openChat();
  const page = await (await browser.newContext({ serviceWorkers: 'block' })).newPage();
  await page.goto(`${network.info.app}/env.js`);
  return page;
}

/**
 * Sets the mark "messages" when the app itself shows messages. The stored view of the last visit (`#last-screen`)
 * doesn't count.
 */
export function markMessages(): void {
  const watcher = new MutationObserver(() => {
    if (!document.querySelector('#root article')) return;
    if (document.getElementById('last-screen')) return;
    performance.mark('messages');
    watcher.disconnect();
  });
  watcher.observe(document, { childList: true, subtree: true });
}

/** The time from the start of the reload until the first messages are shown, in milliseconds. */
export async function reload(page: Page): Promise<number> {
  await page.waitForTimeout(SETTLED_MS);
  await page.reload({ waitUntil: 'commit' });
  await page.waitForFunction(() => performance.getEntriesByName('messages').length > 0);
  return page.evaluate(() => performance.getEntriesByName('messages')[0]?.startTime ?? 0);
}

/** The median of five reloads, for benchmarks with a narrow limit: single reloads differ by up to a quarter. */
export async function usualReload(page: Page): Promise<number> {
  const times: number[] = [];
  while (times.length < 5) times.push(await reload(page));
  return times.toSorted((a, b) => a - b)[2] ?? Number.NaN;
}

export async function stopRelays(): Promise<void> {
  const { network } = await openChat();
  for (const relay of network.relays) relay.script({ down: true });
}

/**
 * Adds `count` older messages to the device's store, by copying those that it has. They belong to the main chat unless
 * `channelId` is given. `oldest` is the text of the oldest one.
 */
export async function fillHistory(page: Page, count: number, oldest?: string, channelId?: string): Promise<void> {
  const { mainChannelId } = (await openChat()).network.info;
  await page.evaluate(
    async ([channelId, total, oldestText]) => {
      const done = <T>(request: IDBRequest<T>) =>
        new Promise<T>((resolve, reject) => {
          request.onsuccess = () => resolve(request.result);
          request.onerror = () => reject(request.error ?? new Error('no database'));
        });
      const names = (await indexedDB.databases()).flatMap(({ name }) => name ?? []);
      const name = names.find((each) => /^ostrel:t:t2:[0-9a-f]{64}$/.test(each));
      const database = await done(indexedDB.open(name ?? ''));
      const events = (await done(database.transaction('events').objectStore('events').getAll())) as StoredEvent[];
      const messages = events.filter(
        ({ kind, tags }) => kind === 9 && tags.some(([tag, value]) => tag === 'channel' && value === channelId),
      );
      const oldest = Math.min(...messages.map(({ created_at }) => created_at));
      for (let at = 0; at < total;) {
        const transaction = database.transaction('events', 'readwrite', { durability: 'relaxed' });
        for (const end = Math.min(total, at + 5_000); at < end; at++) {
          const message = messages[at % messages.length] as StoredEvent;
          const id = at.toString(16).padStart(64, '0');
          const created_at = oldest - 60 * (at + 1);
          const tagKeys = message.tagKeys.map(([tag, value]) => [tag, value, created_at]);
          const content = (at === total - 1 && oldestText) || message.content;
          transaction.objectStore('events').put({ ...message, id, content, created_at, tagKeys });
        }
        await new Promise((resolve) => (transaction.oncomplete = resolve));
      }
      database.close();
    },
    [channelId ?? mainChannelId, count, oldest] as const,
  );
}

/** Stores the rumors as if the device had received them in the community. */
export async function storeRumors(page: Page, rumors: readonly Rumor[]): Promise<void> {
  await page.evaluate(
    async (records) => {
      const names = (await indexedDB.databases()).flatMap(({ name }) => name ?? []);
      const name = names.find((each) => /^ostrel:t:t2:[0-9a-f]{64}$/.test(each)) ?? '';
      const database = await new Promise<IDBDatabase>((resolve, reject) => {
        const opening = indexedDB.open(name);
        opening.onsuccess = () => resolve(opening.result);
        opening.onerror = () => reject(opening.error ?? new Error('no database'));
      });
      const transaction = database.transaction('events', 'readwrite', { durability: 'relaxed' });
      for (const record of records) transaction.objectStore('events').put(record);
      await new Promise((resolve) => (transaction.oncomplete = resolve));
      database.close();
    },
    rumors.map((rumor) => toEventRecord(rumor)),
  );
}

/**
 * Opens a channel right after a reload in another one. Returns the time from the click until the messages fill the
 * screen, in milliseconds.
 */
export async function openFromStore(
  page: Page,
  link: RegExp,
  list: string,
  elsewhere = /^noticeboard/,
): Promise<number> {
  await page.getByRole('link', { name: elsewhere }).click();
  await page.reload();
  const way = page.getByRole('link', { name: link });
  await way.waitFor();
  await page.waitForTimeout(SETTLED_MS);
  await way.hover();
  // The usual time between pointing at a link and clicking it.
  await page.waitForTimeout(100);
  return way.evaluate(async (element: HTMLElement, name) => {
    const isFull = () => {
      const area = document.querySelector(`section[aria-label="${name}"]`);
      const rows = area?.querySelectorAll('article') ?? [];
      const height = [...rows].reduce((sum, row) => sum + row.getBoundingClientRect().height, 0);
      return area ? height >= area.clientHeight * 0.8 : false;
    };
    const beganMs = performance.now();
    element.click();
    await new Promise(requestAnimationFrame);
    while (!location.pathname.endsWith(element.getAttribute('href') ?? '') || !isFull()) {
      await new Promise(requestAnimationFrame);
    }
    return performance.now() - beganMs;
  }, list);
}

/**
 * Searches right after a reload for a word that only one message contains. Returns the time from its last letter until
 * the result is shown, in milliseconds.
 */
export async function findWord(page: Page, word: string): Promise<number> {
  await page.reload();
  await page.getByRole('textbox', { name: 'Message #Chat' }).waitFor();
  await page.waitForTimeout(SETTLED_MS);
  await page.getByRole('button', { name: 'Search messages' }).click();
  const finding = page.evaluate(async () => {
    let typedMs = 0;
    addEventListener('keydown', () => (typedMs = performance.now()), true);
    while (!document.querySelector('[aria-label="1 result"]')) await new Promise(requestAnimationFrame);
    return performance.now() - typedMs;
  });
  await page.keyboard.type(word, { delay: TYPING_MS });
  return finding;
}

interface StoredEvent {
  readonly content: string;
  readonly created_at: number;
  readonly kind: number;
  readonly tags: readonly (readonly string[])[];
  readonly tagKeys: readonly (readonly [string, string, number])[];
}

/**
 * Sends messages from other members as fast as the pages can process them. Resolves when the pages show the last one.
 */
export async function pour(pages: readonly Page[], count: number): Promise<void> {
  const { network } = await openChat();
  const channelId = network.info.mainChannelId as ChannelId;
  for (let left = count; left > 0; left -= BATCH) {
    const startMs = Date.now();
    const size = Math.min(BATCH, left);
    const wraps = await Promise.all(
      Array.from({ length: size }, (_, at) => writeMessage(channelId, startMs - size + at)),
    );
    for (const relay of network.relays) relay.add(...wraps.map(({ wrap }) => wrap));
    await Promise.all(
      pages.map((page) =>
        page
          .getByText(wraps.at(-1)?.text ?? '', { exact: true })
          .last()
          .waitFor(),
      ),
    );
  }
}

/** The app blocks sending for a while if the user sends more often. */
export const PAUSE_MS = 3_100;
/** The pause between the last letter and Enter, in which the typing indicator is sent. */
const READING_MS = 500;
/** All are different, because the app hides repeated messages as spam. */
const SENTENCES = [
  'The kettle is on.',
  'Who has the key to the roof?',
  'Three passes tonight, the best one late.',
  'My balcony faces north, sadly.',
  'Solder first, regret later.',
  'Rain until noon, then clear.',
  'That antenna looks like modern art.',
  'I will bring cake on Sunday!',
  'Has anybody seen the blue screwdriver?',
  'It works. I did nothing.',
  'Batteries are charging now.',
  'See you at the door.',
];
let said = 0;
export const nextSentence = (): string => SENTENCES[said++ % SENTENCES.length] ?? '';

export interface Sent {
  /** By this machine's clock. */
  readonly sentMs: number;
  /** How many frames it took until the writer's page showed the message. */
  readonly frames: number;
}

export async function say(page: Page, text: string): Promise<Sent> {
  await page.waitForTimeout(PAUSE_MS);
  return page.evaluate(
    async ([words, patienceMs, readingMs]) => {
      const frame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
      const field = document.querySelector('textarea');
      if (!field) throw new Error('there is no composer');
      // React notices a change only if the prototype's setter is used.
      Reflect.set(HTMLTextAreaElement.prototype, 'value', words, field);
      field.dispatchEvent(new InputEvent('input', { bubbles: true }));
      await new Promise((resolve) => setTimeout(resolve, readingMs));
      await frame();
      const nowMs = () => performance.timeOrigin + performance.now();
      const sentMs = nowMs();
      const press = { key: 'Enter', code: 'Enter', bubbles: true, cancelable: true };
      field.dispatchEvent(new KeyboardEvent('keydown', press));
      const isShown = () => [...document.querySelectorAll('article')].at(-1)?.textContent.includes(words);
      let frames = 0;
      for (; !isShown() && nowMs() < sentMs + patienceMs; frames++) await frame();
      if (!isShown()) throw new Error(`"${words}" was not sent`);
      return { sentMs, frames };
    },
    [text, 10_000, READING_MS] as const,
  );
}

/**
 * The time from pressing Enter until another user, who has the conversation open, sees the message. In milliseconds.
 */
export async function crossing(writer: Page, reader: Page): Promise<number> {
  const text = nextSentence();
  const arrival = reader.evaluate(
    (words) =>
      new Promise<number>((resolve) => {
        const watcher = new MutationObserver(() => {
          if (![...document.querySelectorAll('article')].at(-1)?.textContent.includes(words)) return;
          watcher.disconnect();
          resolve(performance.timeOrigin + performance.now());
        });
        watcher.observe(document.body, { childList: true, subtree: true });
      }),
    text,
  );
  const { sentMs } = await say(writer, text);
  return (await arrival) - sentMs;
}

/** Two members' devices, each with their private conversation open. */
export async function arriveInPrivate(name: string, otherName: string): Promise<readonly [Page, Page]> {
  const { app, members } = (await openChat()).network.info;
  const open = async (self: string, peer: string) => {
    const page = await arrive(self);
    const pubkey = members.find((each) => each.name === peer)?.pubkey;
    await page.goto(`${app}/dm/${safeNpubEncode(pubkey ?? '')}`);
    await page.getByRole('textbox', { name: /^Message / }).waitFor();
    return page;
  };
  return Promise.all([open(name, otherName), open(otherName, name)]);
}
