// The owner bans a member of a large community whose relays limit the rate of events. Another member follows over a
// slow connection.
import { type AddressInfo, connect, createServer } from 'node:net';
import type { Page } from 'playwright-core';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { deriveBaseRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import { communityFromEntry, joinMaterialFromCommunity } from '#src/community/sync/list/join-material.ts';
import type { JoinMaterial } from '#src/community/sync/list/types.ts';
import './fast-signatures.ts';
import { type MemberName, memberNamed } from '../network/seed-members.ts';
import { startTestRelay, type TestRelay } from '../network/relay.ts';
import type { BanPage } from './ban-page.ts';
import { serveBrowserPage } from './browser-page.ts';
import { Town } from './town.ts';

/**
 * No changes of keys are built in advance.
 */
const SIZE = { members: 1_000, channels: 30, changes: 0 };
const [OWNER, MEMBER] = ['owner', 'alice'] as const satisfies readonly MemberName[];
/** A relay accepts this many events in each window. */
const EVENTS = 100;
/**
 * With `EVENTS`, this allows 20 events a second on average.
 */
const WINDOW_MS = 5_000;
/** 4 Mbit/s. */
const LINE_BYTES_A_MS = 500;
/** After this time, the owner's page is closed and opened again. */
const CLOSED_MS = 3_000;
const POLLS = 3;

export interface Ban {
  readonly tookMs: number;
  /** The least time in which the relays could have accepted all events. */
  readonly leastMs: number;
  /** How many parts of the new keys the member's page has downloaded, and how many all relays together have. */
  readonly loaded: number;
  /**
   * Summed over both relays, so an event that both have counts twice.
   */
  readonly announced: number;
}

/**
 * Prepares the town, the relays and both pages once, and returns a function that runs one ban.
 * Each call continues from the keys that the previous one left, so calls must not overlap.
 */
export async function openSlowTown(): Promise<() => Promise<Ban>> {
  const relays = [await startTestRelay(), await startTestRelay()];
  const urls = relays.map(({ url }) => url);
  const town = new Town(SIZE, memberNamed(OWNER).secretKey, urls);
  const events = await town.build(memberNamed(MEMBER).secretKey);
  // The history is added before the limit is installed, so it takes nothing from the first window.
  for (const relay of relays) relay.add(...events);
  const paces = relays.map(limitPace);
  const openPage = await serveBrowserPage('test/bench/ban-page.ts');

  const open = async (page: Page, name: MemberName, material: JoinMaterial) => {
    // After a load or reload, the page's own script has to define `openDevice` before it can be
    // called.
    await page.waitForFunction(() => 'openDevice' in globalThis);
    const { pubkey, secretKey } = memberNamed(name);
    // The arguments are serialized on their way to the browser, so the secret key travels as a
    // plain array of numbers.
    await page.evaluate(([current, author, sk]) => (globalThis as unknown as BanPage).openDevice(current, author, sk), [
      material,
      pubkey,
      [...secretKey],
    ] as const);
  };

  // Always the keys after the last finished ban. The next ban starts from them.
  let keys = joinMaterialFromCommunity(town.community, { relays: urls });
  const owner = await openPage('');
  await open(owner, OWNER, keys);
  // The member gets neither the control root nor any channels, as opposed to the owner.
  const { control_root: _, ...known } = keys;
  // Only the member's page goes through the slow line; the owner's connects to the relays
  // directly.
  const slowUrls = await Promise.all(urls.map(slowLine));
  const member = await openPage('');
  const received: string[] = [];
  // Has to be attached before `openDevice` runs, because sockets that are already open aren't
  // reported.
  member.on('websocket', (socket) => socket.on('framereceived', ({ payload }) => received.push(String(payload))));
  await open(member, MEMBER, { ...known, channels: [], relays: slowUrls });

  return async () => {
    const target = town.leaver();
    // Derived before the ban, because `keys` is replaced below: at epoch 4, the parts appear under
    // the address for epoch 5.
    const address = announcementOf(communityOf(keys));
    for (const pace of paces) pace.count = 0;
    received.length = 0;
    const startMs = performance.now();
    const ban = (who: string) => (globalThis as unknown as BanPage).ban(who);
    // Not awaited, so that the page closes in the middle of the ban. Without the `catch`, the
    // rejection would be unhandled.
    owner.evaluate(ban, target).catch(() => {}); // the reload interrupts it
    await owner.waitForTimeout(CLOSED_MS);
    await owner.reload();
    // Opened with the old keys, since the interrupted call returned none. The second call has to
    // complete the ban of the same target.
    await open(owner, OWNER, keys);
    keys = await owner.evaluate(ban, target);
    const tookMs = performance.now() - startMs;

    // Each poll must yield the new epoch, otherwise the run fails. `tookMs` is fixed before, so it
    // doesn't include this.
    for (let poll = 0; poll < POLLS; poll++) {
      const epoch = await member.evaluate(() => (globalThis as unknown as BanPage).follow());
      if (epoch !== keys.root_epoch) throw new Error('a member was left behind');
    }
    const isPart = ({ pubkey }: Pick<NostrEvent, 'pubkey'>) => pubkey === address;
    // The relays accept events in parallel, so the busiest one sets the least time: 250 events
    // there give 250 / 100 * 5,000 = 12,500 ms.
    return {
      tookMs,
      leastMs: (Math.max(...paces.map(({ count }) => count)) / EVENTS) * WINDOW_MS,
      loaded: received.filter((frame) => frame.startsWith('["EVENT"') && frame.includes(`"${address}"`)).length,
      announced: relays.flatMap((relay) => relay.events.filter(isPart)).length,
    };
  };
}

const communityOf = (current: JoinMaterial): Community =>
  communityFromEntry({ community_id: current.community_id, current, added_at: 1 })!;

const announcementOf = ({ id, root, rootEpoch }: Community): string =>
  deriveBaseRekeyPseudonymKey(root, id, rootEpoch + 1n).pk;

/**
 * Uses fixed windows, not sliding ones. If one starts at 10,000 ms and is full, events are refused
 * up to 15,000 ms, and the first one after that starts the next.
 */
function limitPace(relay: TestRelay): { count: number } {
  const pace = { count: 0 };
  let [startMs, taken] = [0, 0];
  relay.script({
    refuseEvents: () => {
      const nowMs = performance.now();
      if (nowMs - startMs > WINDOW_MS) [startMs, taken] = [nowMs, 0];
      if (taken >= EVENTS) return 'rate-limited: slow down';
      taken++;
      // Counts accepted events only. The caller resets it for each ban, while `taken` belongs to
      // the window and runs on.
      pace.count++;
      return undefined;
    },
  });
  return pace;
}

/**
 * When the line will have sent all it has taken on. Two chunks of 50,000 bytes that arrive at
 * 1,000 ms are delivered at 1,100 and 1,200 ms, even on different connections.
 */
let lineFreeMs = 0;

/** All relays share one slow connection. */
async function slowLine(url: string): Promise<string> {
  const server = createServer((client) => {
    const relay = connect(Number(new URL(url).port), '127.0.0.1');
    // Only the way from the relay to the client is slowed down.
    client.pipe(relay);
    relay.on('data', (bytes) => {
      // Holds back further data until this chunk is delivered, so chunks keep their order and
      // don't pile up here.
      relay.pause();
      lineFreeMs = Math.max(performance.now(), lineFreeMs) + bytes.length / LINE_BYTES_A_MS;
      setTimeout(() => {
        client.write(bytes);
        relay.resume();
      }, lineFreeMs - performance.now());
    });
    for (const [socket, other] of [
      [client, relay],
      [relay, client],
    ] as const) {
      // Besides closing the other side, the listener keeps a socket error from ending the process.
      socket.on('error', () => other.destroy());
      socket.on('close', () => other.destroy());
    }
  });
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return `ws://localhost:${(server.address() as AddressInfo).port}`;
}
