// An account whose lists have grown to what relays accept, and its devices.
import 'fake-indexeddb/auto';
import { nsecEncode } from 'nostr-tools/nip19';
import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { createNsecLogin, type LoginRecord, newLogin } from '#src/accounts/login/login-record.ts';
import { Nip46Client } from '#src/accounts/signers/nip46-client.ts';
import { Nip46Transport } from '#src/accounts/signers/nip46-transport.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { loadPageParts, startAs } from '#src/core/names/start-as.fixture.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import { needs, startServer } from '../../../test/real-servers.ts';
import type { LastingDevice } from './lasting-device.fixture.ts';

const MAX_MESSAGE_CHARS = 65_536;

let secretKey: Uint8Array;
let relays: readonly TestRelay[];
const releases: (() => unknown)[] = [];
const urls = () => relays.map(({ url }) => url);

beforeEach(async () => {
  secretKey = generateSecretKey();
  relays = await Promise.all([startTestRelay(), startTestRelay()]);
  for (const relay of relays) {
    const isTooLong = (event: object) => JSON.stringify(['EVENT', event]).length > MAX_MESSAGE_CHARS;
    relay.script({ refuseEvents: (event) => (isTooLong(event) ? 'no, thanks' : undefined) });
  }
  publish(
    10_002,
    urls().map((url) => ['r', url]),
  );
  vi.stubGlobal('ENV', { RELAYS: urls().join(), OSTREL_COMMUNITY_ID: '' });
  vi.stubGlobal('location', { origin: 'https://ostrel.example' });
  vi.stubGlobal('WebSocket', WebSocket);
});
afterEach(async () => {
  for (const release of releases.splice(0).toReversed()) await release();
  await Promise.all(relays.map((relay) => relay.close()));
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** As another program of the account does. */
function publish(kind: number, tags: string[][], content = ''): void {
  const event = finalizeEvent({ kind, tags, content, created_at: 1_000 }, secretKey);
  for (const relay of relays) relay.add(event);
}

const people = (count: number, from = 0): string[] =>
  Array.from({ length: count }, (_, at) => String(from + at).padStart(64, '0'));

const logInWithKey = async (): Promise<LoginRecord> => createNsecLogin(nsecEncode(secretKey));

async function logInWithRemoteSigner(): Promise<LoginRecord> {
  const signer = await startServer('remote-signer', () => ({
    args: [nsecEncode(secretKey), nsecEncode(generateSecretKey()), urls().join()],
    ready: /bunker:\S+/,
  }));
  releases.push(() => signer.close());
  const link = new URL(/bunker:\S+/.exec(signer.output())![0].replace('bunker:', 'http:'));
  const clientKey = generateSecretKey();
  const transport = new Nip46Transport(urls());
  const clientSigner = new SecretKeySigner(clientKey);
  const client = new Nip46Client({ transport, bunkerPubkey: link.host, clientSigner });
  await client.connect(link.searchParams.get('secret') ?? '');
  transport.close();
  const data = { bunkerPubkey: link.host as Pubkey, clientNsec: nsecEncode(clientKey), relays: urls() };
  return newLogin({ type: 'bunker', pubkey: getPublicKey(secretKey) as Pubkey, data });
}

/** Calling it again with the same name restarts the device. */
async function openDevice(name: string, login: LoginRecord, isOnline = true): Promise<LastingDevice> {
  startAs(`${login.pubkey} ${name}`);
  const { openLastingDevice } = await import('./lasting-device.fixture.ts');
  await loadPageParts(true);
  const openSocket = ((url) => new WebSocket(isOnline ? url : 'ws://localhost:1')) as OpenSocket;
  const device = await openLastingDevice(login, urls(), openSocket);
  releases.push(device.close);
  return device;
}

/** Repeats the change until it is refused. Resolves to the refusal. */
async function untilFull(change: (person: string) => Promise<unknown>): Promise<unknown> {
  for (const person of people(20, 5_000)) {
    const refusal = await change(person).then(
      (isAccepted) => isAccepted === false && 'only on this device',
      (error: Error) => error.message,
    );
    if (refusal) return refusal;
  }
  return undefined;
}

/** The lengths of the lists are a little below what is accepted. */
describe.each([
  ['a key', {}, logInWithKey, { follows: 885, blocks: 555, links: 85 }, 'Unfollow somebody, or add a relay'],
  [
    'a remote signer',
    needs('remote-signer'),
    logInWithRemoteSigner,
    { follows: 515, blocks: 385, links: 55 },
    'too long for your remote signer',
  ],
] as const)('an account with %s', (_, options, logIn, lengths, followsFull) => {
  test('finds its full lists on a new device and can change them', options, async () => {
    const tagsOf = (count: number) => people(count).map((person) => ['p', person]);
    const { nip44 } = new SecretKeySigner(secretKey);
    publish(3, tagsOf(lengths.follows));
    publish(10_000, [], await nip44.encrypt(getPublicKey(secretKey), JSON.stringify(tagsOf(lengths.blocks))));
    const login = await logIn();
    const phone = await openDevice('phone', login);
    const harbour = await phone.found();
    const taverns: CommunityId[] = [];
    for (let count = 0; count < 10; count++) taverns.push(await phone.join(12));
    await phone.addLinks(harbour, lengths.links);
    await phone.converse(people(400));

    expect(await untilFull(phone.follow)).toContain(followsFull);
    expect(await untilFull(phone.block)).toBe('only on this device');
    expect(await untilFull(() => phone.invite(harbour))).toContain('Your list of invite links is full');
    await vi.waitFor(async () => expect(await phone.unsent()).toEqual([]));

    const { blocks, ...others } = await phone.read();
    const onlyOnPhone = blocks.at(-1);
    const laptop = await openDevice('laptop', login);
    expect(await laptop.read()).toEqual({ ...others, blocks: blocks.slice(0, -1) });
    expect(others.follows.length).toBeGreaterThan(lengths.follows);
    expect(blocks.length - 1).toBeGreaterThan(lengths.blocks);
    expect(others.links.length).toBeGreaterThan(lengths.links);
    expect([others.communities.length, others.conversations.length]).toEqual([11, 400]);

    const [person = ''] = people(1);
    await laptop.follow(person, false);
    await laptop.block(person, false);
    await laptop.leave(taverns[0]!);
    await laptop.revoke(harbour, others.links[0]!);
    await laptop.converse(people(1, 400));
    const changed = await laptop.read();
    expect(changed).toEqual({
      follows: others.follows.slice(1),
      blocks: blocks.slice(1, -1),
      communities: others.communities.filter((id) => id !== taverns[0]),
      links: others.links.slice(1),
      conversations: people(401),
    });
    await vi.waitFor(async () =>
      expect(await phone.read()).toEqual({ ...changed, blocks: [...changed.blocks, onlyOnPhone] }),
    );
  });
});

test('two devices that change the same things in turn end equal, with the later choice', async () => {
  const hoursLater = () => vi.setSystemTime(Date.now() + 4 * 3_600_000);
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 7 * 86_400_000 });
  const [ana = '', ben = ''] = people(2);
  const login = await logInWithKey();
  const phone = await openDevice('phone', login);
  const tavern = await phone.join(1);
  await phone.follow(ben);
  const laptop = await openDevice('laptop', login);
  await laptop.read();
  await laptop.close();

  hoursLater();
  const offline = await openDevice('laptop', login, false);
  await offline.leave(tavern);
  await expect(offline.follow(ben, false)).rejects.toThrow('nothing was changed');
  await expect(offline.block(ana)).rejects.toThrow('Not saving');
  await offline.close();
  hoursLater();
  await phone.leave(tavern);
  await phone.read();
  hoursLater();
  await phone.joinAgain(tavern);
  await phone.follow(ana);
  await phone.block(ana);

  hoursLater();
  const back = await openDevice('laptop', login);
  const bothShow = (shown: object) =>
    vi.waitFor(async () => {
      for (const device of [back, phone]) expect(await device.read()).toMatchObject(shown);
    });
  await bothShow({ follows: [ana, ben].toSorted(), blocks: [ana], communities: [tavern] });
  hoursLater();
  await back.follow(ana, false);
  await back.block(ana, false);
  await back.leave(tavern);
  await bothShow({ follows: [ben], blocks: [], communities: [] });
  const { length } = relays[0]!.events;
  hoursLater();
  await bothShow({ follows: [ben], blocks: [], communities: [] });
  expect(relays[0]!.events).toHaveLength(length);
});
