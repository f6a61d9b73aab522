// Strangers flood a community and two of its members with everything that they can send without end, while four members
// write to each other. `npm run storm -- floods --minutes 10` compares how long these wait for a message with and without
// the floods, how much memory the pages need, and lists which real applications, reports, dialogs, invites and calls
// can't be found while the floods go on.
import { availableParallelism, loadavg } from 'node:os';
import { setTimeout as sleep } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import { nsecEncode } from 'nostr-tools/nip19';
import { type Browser, chromium, type Page } from 'playwright-core';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { VOICE_PRESENCE_KIND } from '#src/community/protocol/kinds.ts';
import { CHROMIUM_ARGS, chromiumPath } from '../../chromium.ts';
import { loadCompiledEngine, signFast } from '../../compiled-engine.ts';
import { freePortBase } from '../../e2e/support/free-port-base.ts';
import { startNetwork } from '../../network/network.ts';
import { seededCommunity } from '../../network/seed-community.ts';
import { memberNamed, type MemberName } from '../../network/seed-members.ts';
import { Attacker, type Name, nameOf } from '../locked-out/attacker.ts';
import { inviteInto } from '../locked-out/attacks/keys.ts';
import { joinCommunity, signal } from '../locked-out/attacks/people.ts';
import { openSignedIn } from '../locked-out/watched-device.ts';
import { seededRandom } from '../seeded-random.ts';
import { writeApplication, writeDialog, writeReport } from './floods.ts';
import type { FloodPart, FloodTargets } from './make-floods.ts';

type Network = Awaited<ReturnType<typeof startNetwork>>;

const CALL = 'on-air';
const CALLERS = { yuki: 'Yuki Mori', farid: 'Farid' } as const;
/** The app announces a call as often. */
const ANNOUNCE_MS = 30_000;
/** Applications, reports and dialogs of each kind that are real. */
const REAL = 5;
/** The share of the time in which nobody floods. */
const CALM_SHARE = 0.25;
const LEAST_CALM_MS = 30_000;
/** Strangers who become members first, so that more of what they send counts. */
const JOINED = 30;
const SETTLE_MS = 15_000;
const MAX_SLOWNESS = 20;
const START_MS = 300_000;
/** How long a message takes on an idle machine. On a busier one, the limits below grow in proportion. */
const USUAL_MS = 500;
/** After this time, a message counts as lost. */
const LOST_MS = 60_000;
const SEARCH_MS = 60_000;
/** By how much the median may grow. */
const NOTICEABLE_MS = 500;
/** For what a page holds after a garbage collection. */
const MAX_HEAP_MB = 250;
/** Processes per core. Above this, pages wait for the processor more than for their own work. */
const BUSY_LOAD = 1.5;

/** Resolves to whether nobody has noticed anything. */
export async function attack({ minutes, seed }: { minutes: number; seed: number }): Promise<boolean> {
  await loadCompiledEngine();
  const network = await startNetwork({ portBase: await freePortBase(), app: 'built' });
  const browser = await chromium.launch({ executablePath: chromiumPath(), args: CHROMIUM_ARGS });
  try {
    const findings = await compare(network, browser, minutes * 60_000, seededRandom(seed));
    for (const finding of findings) console.log(`  ${finding}`);
    return findings.length === 0;
  } finally {
    await browser.close();
    await network.close();
  }
}

async function compare(network: Network, browser: Browser, floodMs: number, random: () => number): Promise<string[]> {
  const { communityId, mainChannelId, members, relays: urls } = network.info;
  const newcomer = nameOf();
  const strangers = Array.from({ length: JOINED }, () => nameOf());
  const he = new Attacker(seededCommunity(urls), nameOf(), strangers, network.relays[0].events);
  const joins = await Promise.all(strangers.map((stranger) => joinCommunity(he, stranger, Date.now())));
  for (const relay of network.relays) relay.add(...joins);
  const pubkeyOf = (name: MemberName) => memberNamed(name).pubkey;
  const open = async (name: MemberName, path: string) => {
    const device = await openSignedIn(
      browser,
      members.find((member) => member.name === name)!,
    );
    return openPage(await device.newPage(), network.info.app + path);
  };
  const letters = (to: MemberName) => `/dm/${safeNpubEncode(pubkeyOf(to))}`;
  const chat = `/c/${communityId}/${mainChannelId}`;
  const [owner, ines, alice, bob] = await Promise.all([
    open('owner', chat),
    open('ines', chat),
    open('alice', letters('bob')),
    open('bob', letters('alice')),
  ]);
  const talks = { messages: [owner, ines], 'direct messages': [alice, bob] } as const;
  const converse = async (ms: number, slowness: number) => {
    const endMs = Date.now() + ms;
    const pages = [owner, ines, alice, bob];
    const clocks = await Promise.all(pages.map(startBusyClock));
    const waits = await Promise.all(Object.values(talks).map((pair) => talk(pair, endMs, LOST_MS * slowness, random)));
    const busy = await Promise.all(clocks.map((read) => read()));
    return { waits, busy, heaps: await Promise.all(pages.map(heapMegabytes)) };
  };
  await sleep(SETTLE_MS);

  // The floods are made all the time, so that the machine is as busy without them.
  const flood = startFlood(network, {
    relay: network.relays[0].url,
    events: network.relays[0].events,
    joined: strangers.map(({ secretKey }) => secretKey),
    readers: [pubkeyOf('alice'), pubkeyOf('bob')],
    invited: [pubkeyOf('alice'), pubkeyOf('bob'), newcomer.pubkey],
    call: CALL,
  });
  const end = new AbortController();
  try {
    const before = await converse(Math.max(LEAST_CALM_MS, floodMs * CALM_SHARE), MAX_SLOWNESS);
    const slowness = Math.min(MAX_SLOWNESS, Math.max(1, median(before.waits.flat()) / USUAL_MS));
    flood.begin();
    void stayInCall(network, he, end.signal);
    const real = writeForReal(network, he, newcomer, floodMs);
    const during = await converse(floodMs, slowness);
    await real;
    console.log(`Sent ${flood.sent()}`);
    const findings: string[] = [];
    for (const [at, name] of Object.keys(talks).entries()) {
      const [calm, flooded] = [before.waits[at]!, during.waits[at]!];
      const ratio = (median(flooded) / median(calm)).toFixed(2);
      const text = `${name}: ${describe(calm)} without the floods, ${describe(flooded)} with them, ${ratio} times as long`;
      console.log(text);
      if (median(flooded) > median(calm) + NOTICEABLE_MS * slowness) findings.push(`slower ${name}`);
      const lost = flooded.filter((ms) => ms === Infinity).length;
      if (lost > 0) findings.push(`${lost} ${name} were lost`);
    }
    console.log(
      `Pages used ${before.busy.join(', ')} % of a core without the floods, ${during.busy.join(', ')} % with them`,
    );
    console.log(`Pages held ${before.heaps.join(', ')} MB without the floods, ${during.heaps.join(', ')} MB with them`);
    if (Math.max(...during.heaps) > MAX_HEAP_MB) findings.push('too much memory');
    const load = loadavg()[0]! / availableParallelism();
    if (load > BUSY_LOAD)
      console.log(`${load.toFixed(1)} programs wait for each core of this machine: the times say little`);
    return [...findings, ...(await findMissing(network, browser, owner, newcomer, SEARCH_MS * slowness))];
  } finally {
    end.abort();
    await flood.end();
  }
}

async function openPage(page: Page, url: string): Promise<Page> {
  await page.goto(url);
  await composerOf(page).waitFor({ timeout: START_MS });
  return page;
}

const composerOf = (page: Page) => page.getByRole('textbox', { name: /^Message / });
const named = (name: MemberName): Name => nameOf(memberNamed(name).secretKey);
const realText = (what: string, at: number) => `Honest ${what} ${at}`;

/** Two members write to each other in turn. Returns how long each message took, from typing it to its reader's screen. */
async function talk(
  pages: readonly [Page, Page],
  endMs: number,
  lostMs: number,
  random: () => number,
): Promise<number[]> {
  const waits: number[] = [];
  while (Date.now() < endMs) {
    const [writer, reader] = waits.length % 2 ? pages : (pages.toReversed() as [Page, Page]);
    const text = `Words of ${Date.now()}`;
    const startMs = Date.now();
    await composerOf(writer).fill(text);
    await composerOf(writer).press('Enter');
    const shown = reader.getByRole('region', { name: 'Messages' }).getByText(text).first();
    const isShown = await shown.waitFor({ timeout: lostMs }).then(
      () => true,
      () => false,
    );
    waits.push(isShown ? Date.now() - startMs : Infinity);
    await sleep(1_000 + 2_000 * random());
  }
  return waits;
}

const sorted = (waits: readonly number[]) => waits.toSorted((a, b) => a - b);
const median = (waits: readonly number[]): number => sorted(waits)[Math.floor(waits.length / 2)]!;
const describe = (waits: readonly number[]): string =>
  `${median(waits)} ms (one in ten over ${sorted(waits)[Math.floor(waits.length * 0.9)]} ms)`;

/** Returns a function that reads how much of a core the page's main thread has used since then, in percent. */
async function startBusyClock(page: Page): Promise<() => Promise<number>> {
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  const read = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'TaskDuration')!.value;
  };
  const [startMs, startSecs] = [Date.now(), await read()];
  return async () => Math.round(((await read()) - startSecs) / ((Date.now() - startMs) / 100_000));
}

async function heapMegabytes(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await session.send('HeapProfiler.collectGarbage');
  const { usedSize } = await session.send('Runtime.getHeapUsage');
  await session.detach();
  return Math.round(usedSize / 1_000_000);
}

function startFlood({ relays }: Network, workerData: FloodTargets) {
  const worker = new Worker('./test/storm/floods/worker.mjs', { workerData });
  const counts = new Map<string, number>();
  let isOn = false;
  worker.on('message', ([name, ...events]: FloodPart) => {
    if (!isOn) return;
    for (const relay of relays) relay.add(...events);
    counts.set(name, (counts.get(name) ?? 0) + events.length);
  });
  return {
    begin: () => {
      isOn = true;
    },
    end: () => worker.terminate(),
    sent: () => Array.from(counts, ([name, count]) => `${count} ${name}`).join(', '),
  };
}

/** What members and applicants write while the floods come. */
async function writeForReal({ relays }: Network, he: Attacker, newcomer: Name, floodMs: number): Promise<void> {
  const publish = async (event: Promise<NostrEvent>) => {
    const written = await event;
    for (const relay of relays) relay.add(written);
  };
  for (let at = 1; at <= REAL; at++) {
    await sleep(floodMs / (REAL + 2));
    await publish(writeApplication(nameOf(), realText('application', at)));
    await publish(writeReport(he, named('greta'), realText('report', at)));
    await publish(writeDialog(he, named('tomas'), realText('dialog', at), 3));
    if (at === 1) await publish(inviteInto(he.community, named('greta'), newcomer.pubkey));
  }
}

/** Two members stay in a call until the signal is aborted. */
async function stayInCall({ relays }: Network, he: Attacker, end: AbortSignal): Promise<void> {
  const callers = Object.keys(CALLERS).map((name) => [named(name as MemberName), crypto.randomUUID()] as const);
  while (!end.aborted) {
    for (const [caller, identity] of callers) {
      const joined = await signal(he, caller, CALL, VOICE_PRESENCE_KIND, 'joined', [['identity', identity]]);
      for (const relay of relays) relay.add(joined);
    }
    await sleep(ANNOUNCE_MS, undefined, { signal: end }).catch(() => {});
  }
}

/** Looks for everything real where members and the newcomer would. */
async function findMissing(
  { info, relays }: Network,
  browser: Browser,
  owner: Page,
  newcomer: Name,
  searchMs: number,
): Promise<string[]> {
  const missing: string[] = [];
  const row = owner.locator('.group\\/row', { has: owner.getByRole('link', { name: CALL }) });
  for (const name of Object.values(CALLERS)) {
    const isShown = row.getByRole('listitem').getByText(name).first().waitFor({ timeout: searchMs });
    await isShown.catch(() => missing.push(`${name} in the call`));
  }
  for (const what of ['application', 'report', 'dialog']) {
    const startMs = Date.now();
    await owner.goto(`${info.app}/c/${info.communityId}/${what}s`);
    // Nobody would scroll through thousands of dialogs.
    if (what === 'dialog') await owner.getByPlaceholder(/^Search dialogs/).fill('Honest dialog');
    const texts = Array.from({ length: REAL }, (_, at) => realText(what, at + 1));
    const left = await searchLists(owner, texts, searchMs);
    const secs = Math.round((Date.now() - startMs) / 1_000);
    console.log(`Found ${REAL - left.length} of ${REAL} ${what}s in ${secs} s`);
    missing.push(...left);
  }

  const follows = {
    kind: 3,
    content: '',
    tags: [['p', memberNamed('greta').pubkey]],
    created_at: Math.floor(Date.now() / 1_000),
  };
  for (const relay of relays) relay.add(signFast(follows, newcomer.secretKey, newcomer.pubkey));
  const device = await openSignedIn(browser, { pubkey: newcomer.pubkey, nsec: nsecEncode(newcomer.secretKey) });
  const invites = await device.newPage();
  await invites.goto(`${info.app}/invites`);
  const invite = invites.getByRole('button', { name: /Invited by Greta Holm/ });
  await invite.waitFor({ timeout: searchMs }).catch(() => missing.push('the invite'));
  return missing.map((text) => `missing: ${text}`);
}

/** Scrolls through the page's lists, which only render what is near the view. Returns the texts that aren't there. */
async function searchLists(page: Page, texts: readonly string[], searchMs: number): Promise<readonly string[]> {
  let missing = texts;
  const endMs = Date.now() + searchMs;
  for (; missing.length > 0 && Date.now() < endMs; await sleep(1_000)) {
    const more = page.getByRole('button', { name: /more, likely spam$/ });
    if (await more.isVisible()) await more.click();
    missing = await page.evaluate(
      async ([wanted, untilMs]) => {
        const left = new Set(wanted);
        for (const list of document.querySelectorAll('.overflow-auto, .overflow-y-auto')) {
          for (
            let top = 0;
            left.size > 0 && top < list.scrollHeight && Date.now() < untilMs;
            top += list.clientHeight / 2
          ) {
            list.scrollTop = top;
            await new Promise((resolve) => setTimeout(resolve, 50));
            for (const text of left) if (list.textContent.includes(text)) left.delete(text);
          }
        }
        return [...left];
      },
      [missing, endMs] as const,
    );
  }
  return missing;
}
