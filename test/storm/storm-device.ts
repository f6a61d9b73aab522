// A member's browser in a storm. Its pages crash and are opened again, its clock may be wrong and its disk full.
import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import type { BrowserContext, Page } from 'playwright-core';
import { DEBUG_SYNC_KEY } from '#src/core/names/storage-keys.ts';
import { mainChat, signIn } from '../e2e/support/steps.ts';
import { storedEvents } from '../e2e/support/stored-events.ts';
import type { DeviceTurn } from './plan-storm.ts';

export interface StormMessage {
  readonly text: string;
  /** When it was written, according to its date. */
  readonly ms: number;
}

export interface WrittenMessage {
  readonly text: string;
  /** When it was written, by a correct clock. */
  readonly ms: number;
  /** The writer's page showed it for a second, so it must not be lost. */
  readonly lasts: boolean;
}

/** The device's current faults. */
interface Weather {
  readonly clockAheadMs: number;
  readonly isFull: boolean;
}

type StormyPage = typeof globalThis & { stormWeather: Weather };

const LASTING_MS = 1_000;
/** Long, because opening a page is slow on a busy machine. */
const PATIENCE_MS = 120_000;

export class StormDevice {
  readonly name: string;
  readonly #context: BrowserContext;
  #page: Page;
  #weather: Weather = { clockAheadMs: 0, isFull: false };

  private constructor(name: string, context: BrowserContext, page: Page) {
    this.name = name;
    this.#context = context;
    this.#page = page;
  }

  static async arrive(name: string, key: string, context: BrowserContext): Promise<StormDevice> {
    const page = await context.newPage();
    const device = new StormDevice(name, context, page);
    await device.#prepare();
    await signIn(page, key);
    // Signing in has set the shorter time-out of other tests.
    page.setDefaultTimeout(PATIENCE_MS);
    await device.#composer.waitFor();
    return device;
  }

  /** Opens another tab of a device on which the user is signed in. */
  static async openTab(name: string, context: BrowserContext): Promise<StormDevice> {
    const tab = new StormDevice(name, context, await context.newPage());
    await tab.#open();
    return tab;
  }

  async takeTurn({ clockAheadMs, isFull, writings }: DeviceTurn): Promise<WrittenMessage[]> {
    await this.#change({ isFull, ...(clockAheadMs !== undefined && { clockAheadMs }) });
    const written: WrittenMessage[] = [];
    for (const { crashAfterMs, text } of writings) {
      written.push(await this.write(text, crashAfterMs));
      if (crashAfterMs !== undefined) await this.#crash(crashAfterMs);
    }
    return written;
  }

  /** `endsAfterMs`: how long the page stays open afterwards. */
  async write(text: string, endsAfterMs = LASTING_MS): Promise<WrittenMessage> {
    await this.#composer.fill(text);
    const ms = Date.now();
    await this.#composer.press('Enter');
    const lasts = endsAfterMs >= LASTING_MS;
    if (lasts) await this.#row(text).waitFor();
    return { text, ms, lasts };
  }

  /** Closes the tab and opens it again. */
  async close(afterMs: number): Promise<void> {
    await this.#page.waitForTimeout(afterMs);
    await this.leave();
    await this.comeBack();
  }

  leave = (): Promise<void> => this.#page.close();

  async comeBack(): Promise<void> {
    this.#page = await this.#context.newPage();
    await this.#open();
  }

  /** Slows the page's processor down by this factor. */
  async slowDown(rate: number): Promise<void> {
    const session = await this.#context.newCDPSession(this.#page);
    await session.send('Emulation.setCPUThrottlingRate', { rate });
  }

  makeRoom = (): Promise<void> => this.#change({ isFull: false });

  setClock = (clockAheadMs: number): Promise<void> => this.#change({ clockAheadMs });

  get page(): Page {
    return this.#page;
  }

  /** Sends the page the browser's event for a restored connection. */
  async comeOnline(): Promise<void> {
    await this.#page.evaluate(() => void window.dispatchEvent(new Event('online')));
  }

  /** How many stored messages start with this text. */
  async count(beginning: string): Promise<number> {
    return (await storedEvents(this.#page)).filter(({ content }) => content.startsWith(beginning)).length;
  }

  /** The storm's messages that this device has stored, in its order. */
  async stored(): Promise<StormMessage[]> {
    return (await storedEvents(this.#page))
      .filter(({ content }) => content.startsWith('Storm '))
      .map(({ content, created_at, id, tags }) => {
        const ms = created_at * 1000 + Number(tags.find(([name]) => name === 'ms')?.[1] ?? 0);
        return { id, text: content, ms };
      })
      .toSorted((a, b) => a.ms - b.ms || (a.id < b.id ? -1 : 1));
  }

  /** The storm's messages as the page shows them, from `first` on, including the notes about unsent ones. */
  async shown(first: string): Promise<string[]> {
    const region = this.#page.getByRole('region', { name: 'Messages' });
    let texts: string[] = [];
    for (let turns = 0, quiet = 0; quiet < 5 && turns < 200 && texts[0] !== first; turns++) {
      const visible = (await region.getByRole('article').allInnerTexts()).flatMap(
        (text) => /Storm \d+ \w+ \w+/.exec(text)?.[0] ?? [],
      );
      const next = visible.indexOf(texts[0] ?? '');
      const above = next < 0 ? visible : visible.slice(0, next);
      quiet = above.length > 0 ? 0 : quiet + 1;
      texts = [...above, ...texts];
      await region.hover();
      await this.#page.mouse.wheel(0, -400);
      await this.#page.waitForTimeout(100);
    }
    return texts;
  }

  /** What the channel list shows beside each channel's name. */
  async marks(names: readonly string[]): Promise<Record<string, string>> {
    const rows = await this.#page.locator('[data-channel]').allTextContents();
    const marks = names.map((name) => [name, rows.find((row) => row.startsWith(name))?.slice(name.length)]);
    return Object.fromEntries(marks) as Record<string, string>;
  }

  get #composer() {
    return this.#page.getByRole('textbox', { name: 'Message #Chat' });
  }

  #row(text: string) {
    return this.#page.getByRole('region', { name: 'Messages' }).getByRole('article').filter({ hasText: text }).first();
  }

  async #crash(afterMs: number): Promise<void> {
    await this.#page.waitForTimeout(afterMs);
    const crashed = this.#page.waitForEvent('crash');
    const session = await this.#context.newCDPSession(this.#page);
    void session.send('Page.crash').catch(() => {}); // nobody is left to answer
    await crashed;
    await this.#page.close();
    this.#page = await this.#context.newPage();
    await this.#open();
  }

  async #open(): Promise<void> {
    await this.#prepare();
    await this.#page.goto(mainChat());
    await this.#composer.waitFor();
  }

  async #prepare(): Promise<void> {
    this.#page.setDefaultTimeout(PATIENCE_MS);
    await this.#page.addInitScript(makeStormy, this.#weather);
    const folder = process.env.STORM_LOG;
    if (!folder) return;
    await this.#page.addInitScript((key) => localStorage.setItem(key, '1'), DEBUG_SYNC_KEY);
    this.#page.on('console', (message) => {
      appendFileSync(join(folder, `${this.name}.log`), `${new Date().toISOString()} ${message.text()}\n`);
    });
  }

  async #change(change: Partial<Weather>): Promise<void> {
    this.#weather = { ...this.#weather, ...change };
    if (this.#page.isClosed()) return;
    await this.#page.evaluate((weather) => void ((globalThis as StormyPage).stormWeather = weather), this.#weather);
  }
}

/** Runs in the page before its own scripts. Adds an adjustable clock and a disk that can be full. */
function makeStormy(weather: Weather): void {
  const page = globalThis as StormyPage;
  page.stormWeather = weather;
  const RightDate = Date;
  const now = () => RightDate.now() + page.stormWeather.clockAheadMs;
  globalThis.Date = new Proxy(RightDate, {
    construct: (target, args) => Reflect.construct(target, args.length > 0 ? args : [now()]) as object,
    get: (target, name) => (name === 'now' ? now : Reflect.get(target, name)),
  });

  // If a write finds no space, browsers abort its whole transaction.
  const doomed = new WeakSet<IDBTransaction>();
  const fail = (transaction: IDBTransaction) => {
    if (!doomed.delete(transaction)) return false;
    Object.defineProperty(transaction, 'error', { value: new DOMException('No room', 'QuotaExceededError') });
    transaction.abort();
    return true;
  };
  const store = IDBObjectStore.prototype;
  for (const method of ['put', 'add'] as const) {
    const write = store[method];
    store[method] = function (...args) {
      const request = write.apply(this, args);
      if (page.stormWeather.isFull) {
        doomed.add(this.transaction);
        queueMicrotask(() => fail(this.transaction));
      }
      return request;
    };
  }
  const transactions = IDBTransaction.prototype;
  for (const method of ['commit'] as const) {
    const commit = transactions[method];
    transactions[method] = function () {
      if (!fail(this)) commit.call(this);
    };
  }
}
