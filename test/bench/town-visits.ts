// How much work a user's page does in a large community. Measured in CPU time of its main thread, because other
// programs may use the processor.
import type { CDPSession, Page } from 'playwright-core';
import { sleep } from '#src/core/clock.ts';
import { markMessages, openChat, SETTLED_MS, signIn } from './chat.ts';
import type { Town } from './town.ts';

/** After this time, the page only loads old messages and old lists of members in the background. */
const VISIT_MS = 15_000;
const NEWS_MS = 2_500;
/** In between, the page also does other work, such as asking relays for what it may have missed. */
const NEWS_COUNT = 3;
const STAYED_MS = 180_000;

export interface Visit {
  /** Measured from pressing Enter in the sign-in form, or from reloading the page. */
  readonly firstMessagesMs: number;
  readonly busyMs: number;
  readonly longestTaskMs: number;
  /** The characters that relays have sent. */
  readonly loaded: number;
  /** The characters of the longest message to a relay. */
  readonly longestMessage: number;
}

export class Visitor {
  readonly #page: Page;
  readonly #session: CDPSession;
  readonly #town: Town;
  #longestMessage = 0;
  #loaded = 0;
  #cameMs = 0;

  private constructor(town: Town, page: Page, session: CDPSession) {
    [this.#town, this.#page, this.#session] = [town, page, session];
    page.on('websocket', (socket) => {
      socket.on('framesent', ({ payload }) => {
        this.#longestMessage = Math.max(this.#longestMessage, payload.length);
      });
      socket.on('framereceived', ({ payload }) => {
        this.#loaded += payload.length;
      });
    });
  }

  /** Opens a new device. */
  static async come(town: Town): Promise<Visitor> {
    const page = await town.openDevice();
    await page.addInitScript(() => {
      const shared = globalThis as { longestTaskMs?: number };
      shared.longestTaskMs = 0;
      const note = (list: PerformanceObserverEntryList) => {
        for (const { duration } of list.getEntries()) {
          shared.longestTaskMs = Math.max(shared.longestTaskMs ?? 0, duration);
        }
      };
      new PerformanceObserver(note).observe({ type: 'longtask', buffered: true });
    });
    const session = await page.context().newCDPSession(page);
    await session.send('Performance.enable', { timeDomain: 'threadTicks' });
    return new Visitor(town, page, session);
  }

  async signIn(name: string): Promise<Visit> {
    return this.#visit(() => signIn(this.#page, name));
  }

  async reload(): Promise<Visit> {
    await this.#page.waitForTimeout(SETTLED_MS);
    return this.#visit(() => this.#page.reload({ waitUntil: 'commit' }));
  }

  async #visit(begin: () => Promise<unknown>): Promise<Visit> {
    this.#loaded = 0;
    await begin();
    this.#cameMs = Date.now();
    await this.#page.waitForFunction(() => performance.getEntriesByName('messages').length > 0);
    const shownMs = await this.#page.evaluate(
      () => performance.timeOrigin + (performance.getEntriesByName('messages')[0]?.startTime ?? Number.NaN),
    );
    await this.#page.waitForTimeout(VISIT_MS);
    return {
      firstMessagesMs: shownMs - this.#cameMs,
      loaded: this.#loaded,
      busyMs: await this.#busyMs(),
      longestTaskMs: await this.#page.evaluate(
        () => (globalThis as { longestTaskMs?: number }).longestTaskMs ?? Number.NaN,
      ),
      longestMessage: this.#longestMessage,
    };
  }

  /** The time that the page's main thread works on a new event, in milliseconds. */
  async costOf(kind: 'join' | 'role' | 'message'): Promise<number> {
    const costs: number[] = [];
    while (costs.length < NEWS_COUNT) costs.push(await this.#costOfOne(kind));
    return costs.toSorted((a, b) => a - b)[NEWS_COUNT >> 1]!;
  }

  async #costOfOne(kind: 'join' | 'role' | 'message'): Promise<number> {
    const { relays } = (await openChat()).network;
    const event = await this.#town.happening(kind);
    const before = await this.#busyMs();
    for (const relay of relays) relay.add(event);
    await this.#page.waitForTimeout(NEWS_MS);
    return (await this.#busyMs()) - before;
  }

  /** What the page's script holds when it has been open for some minutes, in bytes. */
  async memory(): Promise<number> {
    await this.#page.waitForTimeout(Math.max(0, this.#cameMs + STAYED_MS - Date.now()));
    await this.#session.send('HeapProfiler.collectGarbage');
    return this.#metric('JSHeapUsedSize');
  }

  leave = (): Promise<void> => this.#page.context().close();

  /** Since the page was opened. */
  #busyMs = async (): Promise<number> => 1_000 * (await this.#metric('TaskDuration'));

  async #metric(wanted: string): Promise<number> {
    const { metrics } = await this.#session.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === wanted)?.value ?? Number.NaN;
  }
}

/** A first visit in a tab without the test driver. */
export async function timeFirstVisit(town: Town, name: string): Promise<Pick<Visit, 'firstMessagesMs' | 'busyMs'>> {
  const { info } = (await openChat()).network;
  const tab = await town.openQuietTab();
  await tab.send('Page.enable');
  for (const script of [markMessages, markEnter, keepWithoutServiceWorker]) {
    await tab.send('Page.addScriptToEvaluateOnNewDocument', { source: `(${script.toString()})()` });
  }
  await tab.send('Performance.enable', { timeDomain: 'threadTicks' });
  await tab.send('Page.navigate', { url: info.app });
  await tab.run(focusSecretKey);
  await tab.send('Input.insertText', { text: info.members.find((each) => each.name === name)?.nsec ?? '' });
  await tab.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'Enter', windowsVirtualKeyCode: 13, text: '\r' });
  const firstMessagesMs = await tab.run(timeUntilMessages);
  await sleep(VISIT_MS);
  const { metrics } = await tab.send('Performance.getMetrics');
  await tab.close();
  return {
    firstMessagesMs,
    busyMs: 1_000 * (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? Number.NaN),
  };
}

// The following functions run in the page.

function markEnter(): void {
  addEventListener('keydown', ({ key }) => key === 'Enter' && performance.mark('enter'), { capture: true });
}

function keepWithoutServiceWorker(): void {
  if (navigator.serviceWorker) navigator.serviceWorker.register = () => new Promise(() => {});
}

async function focusSecretKey(): Promise<void> {
  const appears = async <Found>(find: () => Found | null | undefined): Promise<Found> => {
    for (;;) {
      const found = find();
      if (found) return found;
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
  };
  const isEnter = ({ textContent }: Element) => textContent === 'Enter OSTREL';
  (await appears(() => [...document.querySelectorAll('button')].find(isEnter))).click();
  (await appears(() => document.querySelector<HTMLElement>('[aria-label="Secret key or bunker URI"]'))).focus();
}

async function timeUntilMessages(): Promise<number> {
  const at = (mark: string) => performance.getEntriesByName(mark)[0]?.startTime;
  while (at('messages') === undefined) await new Promise((resolve) => setTimeout(resolve, 100));
  return at('messages')! - at('enter')!;
}
