// The requests that the program sends to relays. Many relays limit them, and a client over the limit gets no answers
// for a while, not even new messages.
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { NostrFilter } from '#src/core/contracts/events.ts';
import { openOwnRelays } from '../support/own-relays.ts';
import { mainChat, member, signIn } from '../support/steps.ts';
import { writeMessages } from '../support/written-messages.ts';

const MOST_REQUESTS = 10;
const MOST_FILTERS = 10;
/** Long enough for the program to check everything again. Relays refuse logins that are older than ten minutes. */
const LAST_VISIT_MS = 9 * 60_000;
/** The first visit is complete when there were no new requests for this long. */
const QUIET_MS = 15_000;

const { browser, network } = await openOwnRelays();

const conversation = (page: Page) => page.getByRole('region', { name: 'Messages' });

/** Records a page's requests from now on, by relay. Each line describes one request, to show what asks too much. */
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
  // The page would otherwise correct its clock from the server's.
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

test('a returning member’s page sends only a few requests to each relay in the first minute', async () => {
  for (const lines of (await Promise.all(['alice', 'owner'].map(comeBackAs))).flat()) {
    const mostFilters = Math.max(...lines.map((line) => Number.parseInt(line, 10)));
    expect(lines.length > MOST_REQUESTS || mostFilters > MOST_FILTERS ? lines : []).toEqual([]);
    // The live subscription, which delivers the new messages.
    expect(lines[0]).toContain('"since"');
  }
});
