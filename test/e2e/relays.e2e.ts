// What people notice of relays that fail: nothing, or as little as can be. These relays are the tests' own, since they
// are made to misbehave.
import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey } from 'nostr-tools/pure';
import { chromium, type Browser, type BrowserContext, type Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, inject, test } from 'vitest';
import { CHROMIUM_ARGS, chromiumPath } from '../chromium.ts';
import { startMediaServer, type MediaServer } from '../network/media-server.ts';
import { startTestRelay, type TestRelay } from '../network/relay.ts';
import { fixedBytes, memberNamed } from '../network/seed-members.ts';
import { seedNetwork } from '../network/seed.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { resetClockOffset, setClockOffset } from '#src/core/clock.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { deriveChannelStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import { ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import { buildChannelRumor } from '#src/community/sync/send/build-channel-rumor.ts';
import { mainChat, member, signIn } from './steps.ts';

/**
 * Puts the app in front of two relays that can be told to go down, stay silent, cut connections or
 * send junk, and checks that the conversation still opens and fills. The relays are seeded once,
 * and the app's settings are rewritten to point to them. Every device gets these settings through
 * an intercepted request. After each test the relays are emptied and seeded again, so the order of
 * the tests doesn't matter to their content.
 */
let browser: Browser;
let media: MediaServer;
let relays: [open: TestRelay, guarded: TestRelay];
let settings: string;
let seeded: NostrEvent[];
let newsOnce: Promise<NostrEvent[]>;
let contexts: BrowserContext[];

beforeAll(async () => {
  browser = await chromium.launch({ executablePath: chromiumPath(), args: CHROMIUM_ARGS });
  media = await startMediaServer();
  relays = [await startTestRelay(), await startTestRelay({ login: 'streams' })];
  const t = performance.now();
  const { inviteUrl } = await seedNetwork({ relays, media, site: inject('network').app });
  // A copy, since the relay's own events are cleared after each test. Both relays are later
  // refilled from it.
  seeded = [...relays[0].events];
  // Not awaited here: the tests that need the messages await the promise. All of them reuse the
  // same 500 events, which are encrypted and signed just once.
  newsOnce = writeMessages(Array.from({ length: 500 }, (_, n) => `news ${n}`));
  console.log('seed', performance.now() - t);
  const text = await (await fetch(`${inject('network').app}/env.js`)).text();
  // The file is a script, so the JSON is cut out between the first and the last brace: from x =
  // {"A":"b"}; remains {"A":"b"}.
  const env = JSON.parse(text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1));
  const urls = relays.map(({ url }) => url);
  // The keys after the spread replace those of the running app, and its other settings stay.
  settings = `globalThis.ENV = ${JSON.stringify({
    ...env,
    RELAYS: urls.join(),
    LOCAL_HOSTS: [...urls, media.url].map((url) => new URL(url).host).join(),
    BLOSSOM_SERVERS: media.url,
    OSTREL_INVITE_URL: inviteUrl,
  })}`;
});
afterAll(async () => {
  await browser.close();
  await Promise.all([media, ...relays].map((server) => server.close()));
});
beforeEach(() => {
  contexts = [];
});
afterEach(async () => {
  await Promise.all(contexts.map((context) => context.close()));
  for (const relay of relays) {
    relay.script();
    relay.clear();
    relay.add(...seeded);
  }
});

async function openDevice(): Promise<BrowserContext> {
  const context = await browser.newContext({ serviceWorkers: 'block' });
  contexts.push(context);
  // The app itself still comes from the shared server. Service workers are blocked above because
  // they could answer this request before the route sees it.
  await context.route('**/env.js', (route) => route.fulfill({ contentType: 'text/javascript', body: settings }));
  return context;
}

const conversation = (page: Page) => page.getByRole('region', { name: 'Messages' });
const read = (page: Page) => conversation(page).getByText('The map has fourteen balconies').first().waitFor();

test('without any relay the chat opens in every tab, with all that was read before', async () => {
  const device = await openDevice();
  const page = await device.newPage();
  await signIn(page, member('alice').nsec);
  await read(page);
  // The relays fail only after the conversation was read, so the reload and the new tab depend on
  // what the device has stored.
  for (const relay of relays) relay.script({ down: true });
  await page.reload();
  await read(page);
  const tab = await device.newPage();
  await tab.goto(mainChat());
  await read(tab);
});

/**
 * Builds chat messages from Bob without a browser, through the program's own code: rumor, seal,
 * then wrap. The stream key must be that of the seeded main chat, or the pages couldn't decrypt
 * them.
 */
async function writeMessages(texts: readonly string[]): Promise<NostrEvent[]> {
  const bob = memberNamed('bob');
  const signer = new SecretKeySigner(bob.secretKey);
  const stream = deriveChannelStreamKey(fixedBytes('root'), fixedBytes('channel chat'), 0n);
  const channel = { idHex: inject('network').mainChannelId as ChannelId, current: { epoch: 0n } };
  const events: NostrEvent[] = [];
  for (const [at, content] of texts.entries()) {
    // One second apart and in the past: of 500 texts, the first is dated 500 seconds ago and the
    // last 1 second ago.
    const ms = Date.now() - 1000 * (texts.length - at);
    // The offset holds for the whole module, so the messages have to be made one after another. In
    // parallel, one would get the time of another.
    setClockOffset(ms - Date.now());
    const rumor = buildChannelRumor({ content }, { channel, sender: bob.pubkey, ms });
    events.push(await wrapStreamSeal(await sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, stream, signer), stream));
  }
  resetClockOffset();
  return events;
}

/**
 * Counts the stored events of kind 9 in the page's database, through a function that the page
 * itself offers. It throws as long as there is no matching tenant or kind.
 */
const messageCount = (page: Page): Promise<number> =>
  page.evaluate(async () => {
    const census = await (globalThis as any).__sarvikDbCensus();
    return census.find(({ tenant }: any) => tenant.startsWith('t2:')).byKind.find(({ kind }: any) => kind === 9).count;
  });

// The scripts belong to the relays by position, the open one first, and an empty object sets no
// misbehaviour. Only in the row "cuts" do both relays misbehave.
test.each([
  ['refuses', [{ down: true }, {}]],
  ['silent', [{ silent: true }, {}]],
  ['silent2', [{}, { silent: true }]],
  ['closes', [{ closeRequests: 'error: busy' }, {}]],
  ['closes2', [{}, { closeRequests: 'error: busy' }]],
  ['cuts', [{ cutAfter: 200 }, { cutAfter: 200 }]],
  ['junk', [{ junk: ['{', 'null', '["EVENT","$ID",{"id":7}]', '["EOSE"]'] }, {}]],
])('%s', async (_, scripts) => {
  const device = await openDevice();
  let page = await device.newPage();
  // The first visit runs with a clock 540 seconds slow. The oldest news is dated 500 seconds
  // before its writing, so for a visit within 40 seconds of that, all the news is later than the
  // visit. The script belongs to this page alone, so the next page has the right time.
  await page.addInitScript(() => {
    const { now } = Date;
    Date.now = () => now() - 540_000;
  });
  await signIn(page, member('alice').nsec);
  await read(page);
  await expect.poll(() => messageCount(page)).toBeGreaterThan(36);
  // Lets the count settle, because the 500 news messages are measured against it.
  await page.waitForTimeout(2000);
  const before = await messageCount(page);
  await page.close();
  page = await device.newPage();
  const t = performance.now();
  const news = await newsOnce;
  console.log('written', performance.now() - t);
  for (const relay of relays) relay.add(...news);
  // Comes after the news was added, so the relays hold all of it and differ just in how they
  // deliver it.
  relays.forEach((relay, at) => relay.script(scripts[at]));
  const t2 = performance.now();
  await page.goto(mainChat());
  await conversation(page).getByText('news 499').waitFor();
  console.log(_, 'shown', performance.now() - t2, before);
  // Looks at most 40 times, about a second apart, and ends as soon as all the news is stored: from
  // 40 messages before, at 540.
  for (let i = 0; i < 40; i++) {
    const n = await messageCount(page);
    if (i % 5 === 0 || n >= before + 500) console.log(_, n, performance.now() - t2);
    if (n >= before + 500) break;
    await page.waitForTimeout(1000);
  }
});
