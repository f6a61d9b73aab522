// A member's browser that notes every text by the attacker as soon as it is visible, however briefly.
import type { Browser, BrowserContext, Page } from 'playwright-core';
import { LOGIN_KEY } from '#src/core/names/storage-keys.ts';
import type { MemberTools } from '../../e2e/support/member-tools.tsx';
import type { NetworkInfo } from '../../network/network.ts';
import type { MemberName } from '../../network/seed-members.ts';
import type { SeededMember } from '../../network/seed.ts';
import { MARK } from './attacks/targets.ts';

interface Sighting {
  readonly fromMs: number;
  toMs: number;
}

type WatchedPage = typeof globalThis & { noteSeen(texts: readonly string[]): Promise<void> };

const VIEWPORT = { width: 1440, height: 900 };
/** The machine may be busy. */
const PATIENCE_MS = 60_000;
const TOOLS_CHECK_MS = 250;

/** A new device on which the account is signed in. */
export async function openSignedIn(
  browser: Browser,
  { nsec, pubkey }: Pick<SeededMember, 'nsec' | 'pubkey'>,
): Promise<BrowserContext> {
  const context = await browser.newContext({ viewport: VIEWPORT, reducedMotion: 'reduce', serviceWorkers: 'block' });
  context.setDefaultTimeout(PATIENCE_MS);
  const login = JSON.stringify([{ id: pubkey, type: 'nsec', pubkey, data: { nsec } }]);
  await context.addInitScript(([key, value]) => (localStorage[key!] ??= value), [LOGIN_KEY, login]);
  return context;
}

export class WatchedDevice {
  readonly name: string;
  readonly #context: BrowserContext;
  readonly #network: NetworkInfo;
  readonly #sightings = new Map<string, Sighting>();
  #visible: readonly string[] = [];
  #openedMs = 0;
  page!: Page;

  private constructor(name: string, context: BrowserContext, network: NetworkInfo) {
    [this.name, this.#context, this.#network] = [name, context, network];
  }

  /** A new device on which the member is signed in. `name` is for the log. */
  static async prepare(browser: Browser, network: NetworkInfo, who: MemberName, name: string): Promise<WatchedDevice> {
    const context = await openSignedIn(
      browser,
      network.members.find((member) => member.name === who)!,
    );
    const device = new WatchedDevice(name, context, network);
    await context.exposeBinding('noteSeen', (_, texts: readonly string[]) => device.#note(texts));
    await context.addInitScript(watchFor, MARK);
    return device;
  }

  /** What was visible of the attacker's, and for how long. */
  get sightings(): string[] {
    return Array.from(this.#sightings, ([text, { fromMs, toMs }]) => {
      const [sinceOpening, duration] = [fromMs - this.#openedMs, toMs - fromMs].map((ms) => (ms / 1_000).toFixed(1));
      return `saw "${text}" for ${duration} s, ${sinceOpening} s after opening`;
    });
  }

  async open(): Promise<void> {
    const { communityId, mainChannelId } = this.#network;
    this.page = await this.#context.newPage();
    this.#openedMs = Date.now();
    await this.page.goto(`${this.#network.app}/c/${communityId}/${mainChannelId}`);
  }

  leave = (): Promise<void> => this.page.close();
  end = (): Promise<void> => this.#context.close();

  async write(text: string): Promise<void> {
    const composer = this.page.getByRole('textbox', { name: 'Message #Chat' });
    await composer.fill(text);
    await composer.press('Enter');
  }

  /** Everything on the page, line by line. */
  async lines(): Promise<ReadonlySet<string>> {
    const text = await this.page.evaluate(() => document.body.innerText);
    return new Set(text.split('\n').map((line) => line.trim()));
  }

  /** Goes to another place of the community without loading the page again. */
  async goTo(place: string): Promise<void> {
    await this.page.evaluate((path) => {
      history.pushState({}, '', path);
      dispatchEvent(new PopStateEvent('popstate', { state: {} }));
    }, `/c/${this.#network.communityId}/${place}`);
  }

  /** Calls a function behind the page's UI. */
  async call<Args, Result>(run: (tools: MemberTools, args: Args) => Result | Promise<Result>, args: Args) {
    const load = () =>
      this.page.evaluate(async (id) => {
        const { startMemberTools } = await pageTools.member();
        globalThis.memberTools ??= startMemberTools(id);
        return globalThis.memberTools()?.state.rankedRoster === true;
      }, this.#network.communityId);
    while (!(await load())) await this.page.waitForTimeout(TOOLS_CHECK_MS);
    const tools = await this.page.evaluateHandle(() => globalThis.memberTools()!);
    return tools.evaluate(run as never, args) as Promise<Result>;
  }

  #note(texts: readonly string[]): void {
    const nowMs = Date.now();
    for (const text of [...this.#visible, ...texts]) {
      const known = this.#sightings.get(text);
      if (known) known.toMs = nowMs;
      else this.#sightings.set(text, { fromMs: nowMs, toMs: nowMs });
    }
    this.#visible = texts;
  }
}

/** Runs in the page. */
function watchFor(mark: string): void {
  let last = '';
  let isWaiting = false;
  const look = () => {
    isWaiting = false;
    const found = new Set<string>();
    const texts = document.createTreeWalker(document.documentElement, NodeFilter.SHOW_TEXT);
    while (document.body?.textContent.includes(mark) && texts.nextNode()) {
      const { data, parentElement } = texts.currentNode as Text;
      const isSeen = parentElement?.checkVisibility({ opacityProperty: true, visibilityProperty: true });
      if (data.includes(mark) && isSeen) found.add(data.slice(0, 80));
    }
    const all = [...found].join('\n');
    if (all === last) return;
    last = all;
    void (globalThis as WatchedPage).noteSeen([...found]);
  };
  const changes = { subtree: true, childList: true, characterData: true, attributes: true };
  new MutationObserver(() => {
    if (!isWaiting) requestAnimationFrame(look);
    isWaiting = true;
  }).observe(document, changes);
}
