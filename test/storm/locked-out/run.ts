// Attacks a community as somebody would who was locked out of it, and lists what its members notice. One of them stays,
// one comes back, and one opens a new device. `npm run storm -- locked-out --minutes 60 --messages 20000` also floods the
// relays with up to that many entries.
import { setTimeout as sleep } from 'node:timers/promises';
import { hexToBytes } from '@noble/hashes/utils.js';
import { type Browser, chromium } from 'playwright-core';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { withNewRoot } from '#src/community/sync/rekey/with-new-root.ts';
import { CHROMIUM_ARGS, chromiumPath } from '../../chromium.ts';
import { freePortBase } from '../../e2e/support/free-port-base.ts';
import { buildApp } from '../../network/app-server.ts';
import { startNetwork } from '../../network/network.ts';
import { seededCommunity } from '../../network/seed-community.ts';
import { memberNamed, type MemberName } from '../../network/seed-members.ts';
import { seededRandom } from '../seeded-random.ts';
import { Attacker, nameOf } from './attacker.ts';
import { SHARED_DATA_ATTACKS, STAFF_ATTACKS } from './attacks/community.ts';
import { FLOODS, makeFlood } from './attacks/floods.ts';
import { KEY_ATTACKS } from './attacks/keys.ts';
import { MESSAGE_ATTACKS } from './attacks/messages.ts';
import { PEOPLE_ATTACKS } from './attacks/people.ts';
import { WatchedDevice } from './watched-device.ts';

type Network = Awaited<ReturnType<typeof startNetwork>>;

const ATTACKS = { ...MESSAGE_ATTACKS, ...SHARED_DATA_ATTACKS, ...STAFF_ATTACKS, ...PEOPLE_ATTACKS, ...KEY_ATTACKS };
const BUILT = '.local/app-with-tools';
const ORGANISER = memberNamed('alice');
/** In half of the rounds, the attacker has a second account, which is locked out later. */
const SECOND = memberNamed('sven');
const STRANGERS = 30;
const FLOOD_SHARE = 0.4;

/** The last message from before the ban, and what the page shows around the conversation. */
const KNOWN_LINES = [
  'I bring the long cable. Ours only reaches the stairs.',
  'Ostrel',
  'Chat',
  'ROOFTOP',
  'Bob Lindqvist',
];
/** What these pages show of a community without dialogs, and of one of its topics. */
const PLACES = {
  dialogs: 'No dialogs yet. Start one or select messages in a chat.',
  topics: 'Find a subject, join a conversation, or start your own.',
};
const WRITTEN = ['amber', 'birch', 'cedar', 'daisy', 'ember', 'fjord'].map((word) => `Honest ${word}`);
/** Floods can delay everything by a minute. */
const USUAL_MS = 60_000;
const LONGEST_MS = 300_000;
const SETTLED_MS = 10_000;

/** Resolves to whether nobody has noticed anything. */
export async function attack(options: { seed: number; minutes: number; flood: number }): Promise<boolean> {
  const portBase = await freePortBase();
  await buildApp(BUILT, 'test/e2e/support/page-tools.ts');
  const network = await startNetwork({ portBase, app: 'built', builtIn: BUILT });
  const browser = await chromium.launch({ executablePath: chromiumPath(), args: CHROMIUM_ARGS });
  const seeded = network.relays.map(({ events }) => events);
  const endMs = Date.now() + options.minutes * 60_000;
  let findings = 0;
  try {
    for (let round = 1; Date.now() < endMs; round++) {
      for (const [at, relay] of network.relays.entries()) {
        relay.clear();
        relay.add(...seeded[at]!);
      }
      const found = await new Round(network, browser, options.flood, options.seed * 1_000 + round).run();
      for (const finding of found) console.log(`  ${finding}`);
      findings += found.length;
    }
  } finally {
    await browser.close();
    await network.close();
  }
  return findings === 0;
}

class Round {
  readonly #network: Network;
  readonly #browser: Browser;
  readonly #flood: number;
  readonly #random: () => number;

  constructor(network: Network, browser: Browser, flood: number, seed: number) {
    [this.#network, this.#browser, this.#flood] = [network, browser, flood];
    this.#random = seededRandom(seed);
  }

  async run(): Promise<string[]> {
    const community = seededCommunity(this.#network.info.relays);
    const strangers = Array.from({ length: STRANGERS }, () => nameOf());
    const seen = () => this.#network.relays[0]!.events;
    const organiser = new Attacker(community, nameOf(ORGANISER.secretKey), strangers, seen());
    const names = Array.from({ length: 3 + this.#below(7) }, () => this.#pick(Object.keys(ATTACKS)));
    const flood = this.#flood > 0 && this.#random() < FLOOD_SHARE ? this.#pick(Object.keys(FLOODS)) : undefined;
    const isTwice = this.#random() < 0.5;
    const text = [...new Set(names), ...(flood ? [`a flood of ${flood}`] : [])].join(', ');
    console.log(`${new Date().toLocaleTimeString()} ${text}${isTwice ? ', with a second account' : ''}`);
    const entries = flood ? await makeFlood(organiser, flood, this.#flood) : [];

    const [owner, stays, returns, arrives] = await Promise.all([
      this.#prepare('owner', 'the owner'),
      this.#prepare('bob', 'who stays'),
      this.#prepare('ines', 'who comes back'),
      this.#prepare('greta', 'a new device'),
    ]);
    const devices = [owner, stays, returns, arrives];
    const [first, second, ...later] = WRITTEN as [string, string, ...string[]];
    try {
      await Promise.all([owner, stays, returns].map((device) => device.open()));
      await stays.write(first);
      await returns.page.getByText(first).first().waitFor();
      await sleep(SETTLED_MS / 2);
      await returns.leave();

      await lockOut(owner, 'alice');
      await stays.write(second);
      const attackers = [organiser];
      if (isTwice) {
        const root = await rootOf(owner);
        const held = withNewRoot(community, root, Math.floor(Date.now() / 1_000));
        attackers.push(new Attacker(held, nameOf(SECOND.secretKey), strangers, seen()));
        await lockOut(owner, 'sven');
      }
      const attacking = Promise.all([this.#send(entries), this.#attackWith(names, attackers)]);
      if (this.#random() < 0.5) await attacking;
      await Promise.all([returns.open(), arrives.open()]);
      for (const words of later) {
        await stays.write(words);
        await sleep(this.#below(2_000));
      }
      await attacking;
      const faults = await Promise.all(devices.map(findFaults));
      return faults.flat();
    } catch (error) {
      return [`the round failed: ${String(error)}`];
    } finally {
      await Promise.all(devices.map((device) => device.end()));
    }
  }

  #below = (limit: number): number => Math.floor(this.#random() * limit);
  #pick = <Item>(items: readonly Item[]): Item => items[this.#below(items.length)]!;
  #prepare = (who: MemberName, name: string) => WatchedDevice.prepare(this.#browser, this.#network.info, who, name);

  async #attackWith(names: readonly string[], attackers: readonly Attacker[]): Promise<void> {
    for (const name of names) {
      // Only the organiser had the keys of staff.
      const attacker = name in STAFF_ATTACKS ? attackers[0]! : this.#pick(attackers);
      await this.#send(await ATTACKS[name]!(attacker));
      await sleep(this.#below(1_500));
    }
  }

  /** In slices, because the relays run in the same process. */
  async #send(events: readonly NostrEvent[]): Promise<void> {
    for (let at = 0; at < events.length; at += 100) {
      for (const relay of this.#network.relays) relay.add(...events.slice(at, at + 100));
      await new Promise(setImmediate);
    }
  }
}

/** Retries, because the member list may still be loading. */
async function lockOut(owner: WatchedDevice, name: MemberName): Promise<void> {
  const ban = () =>
    owner.call(({ moderation }, target) => moderation.ban({ target, forceRotate: true }), memberNamed(name).pubkey);
  for (let tries = 1; ; tries++) {
    try {
      await ban();
      return;
    } catch (error) {
      if (tries === 30) throw error;
      await sleep(1_000);
    }
  }
}

async function rootOf(device: WatchedDevice) {
  const { controlPk, epoch, hex } = await device.call(
    ({ community: { controlPk: address, root, rootEpoch } }) => ({
      controlPk: address,
      epoch: Number(rootEpoch),
      hex: Array.from(root, (byte) => byte.toString(16).padStart(2, '0')).join(''),
    }),
    undefined,
  );
  return { epoch: BigInt(epoch), key: hexToBytes(hex), controlPk, refounder: memberNamed('owner').pubkey };
}

/** Waits until the page shows everything that it should, and visits other pages. */
async function findFaults(device: WatchedDevice): Promise<string[]> {
  const faults: string[] = [];
  const begunMs = Date.now();
  const wait = async (wanted: readonly string[], limitMs: number) => {
    let missing = wanted;
    for (const startMs = Date.now(); missing.length > 0 && Date.now() - startMs < limitMs; await sleep(250)) {
      const lines = await device.lines();
      missing = wanted.filter((line) => !lines.has(line));
    }
    return missing;
  };
  const missing = await wait([...KNOWN_LINES, ...WRITTEN], LONGEST_MS);
  if (missing.length > 0) faults.push(`never showed ${missing.join(', ')}`);
  else if (Date.now() - begunMs > USUAL_MS) faults.push(`showed everything after ${Date.now() - begunMs} ms`);
  await sleep(SETTLED_MS);
  for (const [place, line] of Object.entries(PLACES)) {
    await device.goTo(place);
    if ((await wait([line], USUAL_MS)).length > 0) faults.push(`did not show "${line}"`);
  }
  return [...faults, ...device.sightings].map((fault) => `${device.name}: ${fault}`);
}
