// How much work a user's page does in a large community. Measured in CPU time of its main thread, because other
// programs may use the processor.
import type { CDPSession, Page } from 'playwright-core';
import { openChat, SETTLED_MS, signIn } from './chat.ts';
import type { Town } from './town.ts';

/** After this time, the page only loads old messages in the background. */
const VISIT_MS = 15_000;
const NEWS_MS = 2_500;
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
