// What the program asks of relays. Many of them count, and one that has been asked too often reads nothing more for a
// while, not even what people send.
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { NostrFilter } from '#src/core/contracts/events.ts';
import { openOwnRelays } from '../support/own-relays.ts';
import { mainChat, member, signIn } from '../support/steps.ts';
import { writeMessages } from '../support/written-messages.ts';

const MOST_REQUESTS = 10;
const MOST_FILTERS = 10;
/** Long enough for everything to be looked at again. Relays take no login that is older than ten minutes. */
const LAST_VISIT_MS = 9 * 60_000;
/** A first visit is over when nothing has been asked for so long. */
const QUIET_MS = 15_000;

const { browser, network } = await openOwnRelays();

const conversation = (page: Page) => page.getByRole('region', { name: 'Messages' });

/** The requests of a page from now on, by relay: one line each, which says who asks too much. */
function noteRequests(page: Page): ReadonlyMap<string, string[]> {
  const requests = new Map<string, string[]>(network.relays.map(({ url }) => [`${url}/`, []]));
  page.on('websocket', (socket) =>
    socket.on('framesent', ({ payload }) => {
      const [type, , ...filters] = JSON.parse(String(payload)) as [string, string, ...NostrFilter[]];
      const text = JSON.stringify(filters).replaceAll(/([0-9a-f]{8})[0-9a-f]{56}/g, '$1');
      if (type === 'REQ') requests.get(socket.url())?.push(`${filters.length}: ${text}`);
    }),
  );
  return requests;
}

const countOf = (requests: ReadonlyMap<string, string[]>) => [...requests.values()].flat().length;

async function comeBackAs(name: string): Promise<readonly string[][]> {
  const device = await network.openDevice(browser);
  const lastVisit = await device.newPage();
  await lastVisit.addInitScript((agoMs) => {
    const { now } = Date;
    Date.now = () => now() - agoMs;
  }, LAST_VISIT_MS);
  // Whoever tells the page the time would tell it today's.
  await lastVisit.route('**/?clock=*', (route) => route.abort());
  const asked = noteRequests(lastVisit);
  await signIn(lastVisit, member(name).nsec);
  await conversation(lastVisit).getByText('The map has fourteen balconies').first().waitFor();
  for (let count = -1; count !== countOf(asked); await lastVisit.waitForTimeout(QUIET_MS)) count = countOf(asked);
  await lastVisit.close();

  const news = `News for ${name}`;
  for (const relay of network.relays) relay.add(...(await writeMessages('chat', [{ text: news, ms: Date.now() }])));
  const page = await device.newPage();
  const requests = noteRequests(page);
  await page.goto(mainChat());
  await page.waitForTimeout(60_000);
  const askedSoFar = [...requests.values()].map((lines) => [...lines]);
  await conversation(page).getByText(news).first().waitFor();
  return askedSoFar;
}

test('whoever comes back asks each relay for little in the first minute', async () => {
  for (const lines of (await Promise.all(['alice', 'owner'].map(comeBackAs))).flat()) {
    const mostFilters = Math.max(...lines.map((line) => Number.parseInt(line, 10)));
    expect(lines.length > MOST_REQUESTS || mostFilters > MOST_FILTERS ? lines : []).toEqual([]);
    // The live subscription, which brings the news.
    expect(lines[0]).toContain('"since"');
  }
});
