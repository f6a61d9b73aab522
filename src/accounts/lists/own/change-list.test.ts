import 'fake-indexeddb/auto';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import { TooLargeError } from '#src/core/contracts/errors.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { listOutbox } from '#src/core/publish/outbox.ts';
import type { RelayScript } from '../../../../test/network/relay.ts';
import type { DmRelayListData } from '../dm-relays/dm-relay-list.ts';
import { publishDmRelayList } from '../dm-relays/publish-dm-relay-list.ts';
import { changeFollow } from '../follows/change-follow.ts';
import { loadFollowList } from '../follows/follow-list.ts';
import { readLongFollowList } from '../follows/long-follow-list.ts';
import { changeGroupList } from '../groups/change-group-list.ts';
import type { MediaServerListData } from '../media-servers/media-server-list.ts';
import { publishMediaServerList } from '../media-servers/publish-media-server-list.ts';
import { withBlocked, withoutBlocked } from '../mutes/mute-list.ts';
import { updateMuteList } from '../mutes/update-mute-list.ts';
import { publishPaymentTargets } from '../payments/payment-targets.ts';
import { publishSearchRelayList } from '../search-relays/publish-search-relay-list.ts';
import type { SearchRelayListData } from '../search-relays/search-relay-list.ts';
import {
  edition,
  loseRelay,
  memoryCache,
  newestOn,
  ownTags,
  pubkey,
  relayListOf,
  seal,
  startAccountNetwork,
  unseal,
  user,
  type AccountNetwork,
} from './account-device.fixture.ts';
import { repairList } from './change-list.ts';
import type { ListAccess } from './read-list.ts';

const ana = 'a'.repeat(64);
const YEAR_SECS = 365 * 86_400;

interface Writer {
  readonly kind: number;
  readonly write: (access: ListAccess) => Promise<unknown>;
  /** The part of the list that it writes. */
  readonly part: 'public' | 'private';
  readonly written: readonly string[];
}

const WRITERS: readonly (readonly [string, Writer])[] = [
  [
    'followed users',
    {
      kind: 3,
      write: (access) => changeFollow(access, { pubkey: ana, follows: true }),
      part: 'public',
      written: ['p', ana],
    },
  ],
  [
    'blocked users',
    { kind: 10_000, write: (access) => updateMuteList(access, withBlocked(ana)), part: 'private', written: ['p', ana] },
  ],
  [
    'groups and servers',
    {
      kind: 10_009,
      write: (access) => changeGroupList(access, { type: 'add-server', url: 'new.example' }),
      part: 'private',
      written: ['r', 'wss://new.example'],
    },
  ],
  [
    'relays for direct messages',
    {
      kind: 10_050,
      write: (access) => publishDmRelayList(access, memoryCache(), ['new.example']),
      part: 'public',
      written: ['relay', 'wss://new.example'],
    },
  ],
  [
    'media servers',
    {
      kind: 10_063,
      write: (access) => publishMediaServerList(access, memoryCache(), ['new.example']),
      part: 'public',
      written: ['server', 'https://new.example/'],
    },
  ],
  [
    'search relays',
    {
      kind: 10_007,
      write: (access) => publishSearchRelayList(access, memoryCache(), ['new.example']),
      part: 'private',
      written: ['relay', 'wss://new.example'],
    },
  ],
  [
    'payment addresses',
    {
      kind: 10_133,
      write: (access) => publishPaymentTargets(access, [{ type: 'lightning', authority: 'ana@wallet.example' }], []),
      part: 'public',
      written: ['payto', 'lightning', 'ana@wallet.example'],
    },
  ],
];

let network: AccountNetwork;
beforeEach(async () => {
  network = await startAccountNetwork();
});
afterEach(() => network.close());

const sentEvents = () => network.relays.flatMap(({ received }) => received).filter(([type]) => type === 'EVENT').length;

describe.each(WRITERS)('the list of %s', (_, { kind, write, part, written }) => {
  test('keeps the tags that other apps have added', async () => {
    const old = edition({ kind, tags: [['theirs', '1']], content: await seal([['hidden', '2']]) });
    network.relays[0].add(old);
    await write(await network.openDevice());
    for (const relay of network.relays) {
      const list = newestOn([relay], kind);
      expect(ownTags(list)).toContainEqual(['theirs', '1']);
      expect(await unseal(list)).toContainEqual(['hidden', '2']);
      expect(part === 'public' ? ownTags(list) : await unseal(list)).toContainEqual(written);
    }
  });

  test('is not published if no relay answers', async () => {
    for (const relay of network.relays) relay.script({ silent: true });
    const refusal = /^(Couldn't|Could not) (load|confirm) your|^Your relays didn't send|^None of your relays/;
    await expect(write(await network.openDevice())).rejects.toThrow(refusal);
    expect(sentEvents()).toBe(0);
  });

  test.each([
    ['an update of an older edition', true],
    ['a first edition', false],
  ])('on a silent relay is not replaced by %s', async (_case, hasOlder) => {
    const newest = await writeWithoutNewest({ kind, write }, { silent: true }, hasOlder);
    expect(newestOn([network.relays[1]], kind)?.id).not.toBe(hasOlder ? older(kind).id : undefined);
    expect(newestOn(network.relays, kind)).toEqual(newest);
  });

  test.each<[string, Case]>([
    ['newer than the edition on the other relay', { theirSecs: nowSeconds() - YEAR_SECS, hasOlder: true }],
    ['the only edition', { theirSecs: nowSeconds() - YEAR_SECS, hasOlder: false }],
    // The answering relay refuses events older than about an hour, so the new list is newer than the unseen one.
    [
      'the only edition, while the other relay refuses old events',
      { theirSecs: nowSeconds() - YEAR_SECS, hasOlder: false, maxAgeSecs: 3_700 },
    ],
  ])(
    'merges the change with the edition of a silent relay once that answers: %s',
    async (_case, { theirSecs, hasOlder, maxAgeSecs }) => {
      const [silent, other] = network.relays;
      silent.add(
        edition({ kind, created_at: theirSecs, tags: [['theirs', '2']], content: await seal([['hidden', '2']]) }),
      );
      silent.script({ silent: true });
      if (hasOlder) other.add(older(kind));
      if (maxAgeSecs) {
        const isTooOld = (event: NostrEvent) => nowSeconds() - event.created_at > maxAgeSecs;
        other.script({ refuseEvents: (event) => (isTooOld(event) ? 'invalid: created_at too early' : undefined) });
      }
      const device = await network.openDevice();
      await write(device);
      silent.script();
      expect(await repairList(device, kind)).toBe(true);
      for (const relay of network.relays) {
        const list = newestOn([relay], kind);
        expect(ownTags(list)).toContainEqual(['theirs', '2']);
        const hidden = (await unseal(list)) as string[][];
        expect(hidden).toContainEqual(['hidden', '2']);
        expect([...ownTags(list), ...hidden]).toContainEqual(written);
      }
      expect(await repairList(device, kind)).toBe(false);
    },
  );

  test.each<[string, RelayScript, number]>([
    ['at the same time', {}, 2],
    ['while the change waits in the outbox', { refuseEvents: 'error: disk full' }, 120],
  ])('keeps the change when another device publishes an edition %s', async (_case, behaviour, secs) => {
    for (const relay of network.relays) relay.add(edition({ kind }));
    const device = await network.openDevice();
    for (const relay of network.relays) relay.script(behaviour);
    await write(device);
    for (const relay of network.relays) relay.script();
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + secs * 1_000 });
    onTestFinished(() => void vi.useRealTimers());
    const theirs = edition({ kind, created_at: nowSeconds(), tags: [['theirs', '2']] });
    for (const relay of network.relays) relay.add(theirs);
    expect(await repairList(device, kind, theirs)).toBe(true);
    const list = newestOn(network.relays, kind);
    expect(ownTags(list)).toContainEqual(['theirs', '2']);
    expect([...ownTags(list), ...(((await unseal(list)) as string[][]) ?? [])]).toContainEqual(written);
    expect(await repairList(device, kind, list)).toBe(false);
    // Only the block list has marks, which reveal how many devices write it.
    expect(list?.tags.some(([name]) => name === 'changes')).toBe(kind === 10_000);
  });

  test.each([
    ['has just signed in', false],
    ['was offline while the account moved to that relay', true],
  ])('is found on a relay that only the account’s relay list names, by a device that %s', async (_case, wasAway) => {
    const [known, home] = network.relays;
    known.add(relayListOf(home));
    home.add(edition({ kind, tags: [['theirs', '1']], content: await seal([['hidden', '2']]) }));
    const device = await network.openDevice(known);
    if (wasAway) {
      known.add(edition({ kind, created_at: 500 }));
      const former = edition({ kind: 10_002, created_at: 500, tags: [['r', known.url]] });
      await (await device.eventStore).event(former);
    }
    await write(device);
    for (const relay of network.relays) {
      const list = newestOn([relay], kind);
      expect(ownTags(list)).toContainEqual(['theirs', '1']);
      expect(await unseal(list)).toContainEqual(['hidden', '2']);
    }
  });
});

test('a list started before the device knew the account’s relays is merged into the existing list', async () => {
  const [known, home] = network.relays;
  const friends = Array.from({ length: 30 }, (_, at) => ['p', String(at).padStart(64, '0')]);
  const real = edition({ kind: 3, created_at: nowSeconds() - YEAR_SECS, tags: friends });
  home.add(real);
  const device = await network.openDevice(known);
  const people = [ana, 'b'.repeat(64)];
  for (const pubkey of people) await changeFollow(device, { pubkey, follows: true });
  // Other devices query both relays and continue with the real list.
  expect(newestOn(network.relays, 3)).toEqual(real);

  known.add(relayListOf(home));
  expect(await repairList(device, 3)).toBe(true);
  for (const relay of network.relays) {
    expect(ownTags(newestOn([relay], 3))).toEqual([...friends, ...people.map((pubkey) => ['p', pubkey])]);
  }
});

const longList = (length: number, created_at = 1_000): NostrEvent =>
  edition({ kind: 3, created_at, tags: Array.from({ length }, (_, at) => ['p', String(at).padStart(64, '0')]) });

test('a list that is too long for the relays is rejected, and can still be shortened', async () => {
  const full = longList(900);
  const people = full.tags;
  for (const relay of network.relays) {
    relay.add(full);
    // Relays word this differently, and some say nothing.
    relay.script({ refuseEvents: (event) => (event.tags.length > 900 ? 'invalid: no' : undefined) });
  }
  const device = await network.openDevice();
  await expect(changeFollow(device, { pubkey: ana, follows: true })).rejects.toThrow('Your follow list is too long');
  expect(await listOutbox()).toEqual([]);
  await changeFollow(device, { pubkey: people[0]![1]!, follows: false });
  expect(ownTags(newestOn(network.relays, 3))).toEqual(people.slice(1));
});

test('a long list waits in the outbox while the relays are busy', async () => {
  for (const relay of network.relays) {
    relay.add(longList(1_000));
    relay.script({ refuseEvents: 'rate-limited: slow down' });
  }
  await changeFollow(await network.openDevice(), { pubkey: ana, follows: true });
  expect(await listOutbox()).toMatchObject([{ event: { kind: 3 } }]);
});

test('a list that only a lost relay accepted stays whole, and can be shortened', async () => {
  const [lost, small] = network.relays;
  const isLong = (event: NostrEvent) => event.kind === 3 && event.tags.length > 850;
  small.add(longList(800));
  // It refuses events that are much shorter than it says.
  small.script({ refuseEvents: (event) => (isLong(event) ? 'invalid: event too large' : undefined), maxChars: 1e6 });
  lost.script({ down: true });
  loseRelay(lost);
  const device = await network.openDevice();
  const known = longList(1_500, 2_000);
  await (await device.eventStore).event(known);
  expect((await loadFollowList(device)).pubkeys).toHaveLength(1_500);

  const [first, second] = known.tags.map(([, person]) => person!) as [string, string];
  const adding = changeFollow(device, { pubkey: ana, follows: true });
  await expect(adding).rejects.toThrow(/Unfollow 6\d\d people, or add a relay/);
  for (const person of [first, second]) await changeFollow(device, { pubkey: person, follows: false });
  expect((await loadFollowList(device)).pubkeys).toEqual(known.tags.slice(2).map(([, person]) => person));
  expect(await listOutbox()).toEqual([]);
});

test.each<[string, number, RelayScript, readonly string[]]>([
  ['is gone', 1_500, { down: true }, ['']],
  ['has become too small', 1_500, {}, ['']],
  ['was busy and is too small', 1_500, {}, ['rate-limited: slow down']],
  ['is busy when the list has nearly been shortened enough', 880, {}, ['', 'rate-limited: slow down']],
])(
  'a long list stays whole if its relay %s, and another device changes the short one',
  async (_, length, script, answers) => {
    const [former, small] = network.relays;
    const refuseEvents = ({ tags }: NostrEvent) => (tags.length > 850 ? 'invalid: event too large' : undefined);
    for (const relay of network.relays) {
      relay.add(longList(800));
      relay.script({ refuseEvents });
    }
    former.script({ refuseEvents, ...script });
    if (script.down) loseRelay(former);
    const device = await network.openDevice();
    const known = longList(length, 2_000);
    await (await device.eventStore).event(known);
    for (const [at, busy] of answers.entries()) {
      if (busy) for (const relay of network.relays) relay.script({ refuseEvents: busy });
      await changeFollow(device, { pubkey: known.tags[at]![1]!, follows: false });
      if (busy) for (const relay of network.relays) relay.script({ refuseEvents });
    }

    const theirs = edition({ kind: 3, created_at: nowSeconds() + 5, tags: [...longList(800).tags, ['p', ana]] });
    small.add(theirs);
    expect(await repairList(device, 3, theirs)).toBe(true);
    const follows = new Set([...known.tags.slice(answers.length).map(([, person]) => person), ana]);
    expect(new Set((await loadFollowList(device)).pubkeys)).toEqual(follows);
    expect(await readLongFollowList(pubkey)).toMatchObject({ created_at: theirs.created_at + 1 });
  },
);

test.each(['no, thanks', 'invalid: event too large'])(
  'changeFollow asks the signer only once if a relay answers "%s" to a long list, and another is silent',
  async (no) => {
    const [full, silent] = network.relays;
    full.add(longList(900));
    full.script({ refuseEvents: no });
    silent.script({ silent: true });
    const device = await network.openDevice();
    const sign = vi.spyOn(user.signer, 'signEvent');
    onTestFinished(() => sign.mockRestore());
    await expect(changeFollow(device, { pubkey: ana, follows: true })).rejects.toThrow('Your follow list is too long');
    expect(sign.mock.calls.filter(([{ kind }]) => kind === 3)).toHaveLength(1);
  },
);

test('a list that is too long for a remote signer, even when shortened, needs another way to log in', async () => {
  network.relays[0].add(edition({ kind: 3, tags: [['p', ana]] }));
  const device = await network.openDevice();
  const tooLarge = new TooLargeError('signer', 'This is too large for your remote signer');
  const sign = vi.spyOn(user.signer, 'signEvent').mockRejectedValue(tooLarge);
  onTestFinished(() => sign.mockRestore());
  const unfollowing = changeFollow(device, { pubkey: ana, follows: false });
  await expect(unfollowing).rejects.toThrow('Log in with a browser extension to change it');
});

test('a long list that the relays have lost is continued from the cache', async () => {
  const people = Array.from({ length: 900 }, (_, at) => ['p', String(at).padStart(64, '0')]);
  const device = await network.openDevice();
  await (await device.eventStore).event(edition({ kind: 3, tags: people }));
  await changeFollow(device, { pubkey: ana, follows: true });
  expect(ownTags(newestOn(network.relays, 3))).toHaveLength(901);
});

test('a list that changes for years leaves only its last editions on the device', async () => {
  const device = await network.openDevice();
  const store = await device.eventStore;
  for (let at = 1; at <= 50; at++) await store.event(edition({ kind: 3, created_at: at, tags: [['t', String(at)]] }));
  await changeFollow(device, { pubkey: ana, follows: true });
  await vi.waitFor(async () => expect((await store.query([{ kinds: [3] }])).length).toBeLessThan(20));
  expect(ownTags(newestOn(network.relays, 3))).toEqual([
    ['t', '50'],
    ['p', ana],
  ]);
});

test('a change that another device has reverted is not applied again', async () => {
  for (const relay of network.relays) relay.add(edition({ kind: 3 }));
  const device = await network.openDevice();
  await changeFollow(device, { pubkey: ana, follows: true });
  const theirs = edition({ kind: 3, created_at: nowSeconds() + 30 });
  for (const relay of network.relays) relay.add(theirs);
  expect(await repairList(device, 3, theirs)).toBe(false);

  for (const relay of network.relays) relay.script({ refuseEvents: 'error: disk full' });
  await changeFollow(device, { pubkey: ana, follows: true });
  const [waiting] = await listOutbox();
  for (const relay of network.relays) relay.script();
  // The outbox sends it, and another device has time to read it.
  for (const relay of network.relays) relay.add(waiting!.event);
  await repairList(device, 3, waiting!.event);
  const later = edition({ kind: 3, created_at: nowSeconds() + 90 });
  for (const relay of network.relays) relay.add(later);
  expect(await repairList(device, 3, later)).toBe(false);
});

/** What a screen shows of a list with these entries. */
function cacheOf(urls: readonly string[]) {
  const cache = memoryCache<DmRelayListData & MediaServerListData & SearchRelayListData>();
  const relays = urls as RelayUrl[];
  const parts = { publicRelays: relays, privateRelays: [], privateTags: [], decryptFailed: false };
  cache.set({ event: null, wireReady: true, relays, servers: urls, ...parts }, true);
  return cache;
}

test.each<[string, number, typeof publishDmRelayList | typeof publishSearchRelayList | typeof publishMediaServerList]>([
  ['relay', 10_050, publishDmRelayList],
  ['relay', 10_007, publishSearchRelayList],
  ['server', 10_063, publishMediaServerList],
])(
  'saving keeps each %s that another device has added to list %i, and restores no removed one',
  async (name, kind, publish) => {
    const urlsOf = (...hosts: string[]) =>
      hosts.map((host) => (name === 'relay' ? `wss://${host}.example` : `https://${host}.example/`));
    const tagsOf = (...hosts: string[]) => urlsOf(...hosts).map((url) => [name, url]);
    const [takes, refuses] = network.relays;
    takes.add(edition({ kind, tags: tagsOf('first', 'second', 'theirs') }));
    // The other relays have the list, so this doesn't count as a failure.
    refuses.script({ refuseEvents: 'blocked: members only' });
    const cache = cacheOf(urlsOf('first', 'second', 'gone'));
    // Before, this device could only save `unsent` for itself.
    const shown = urlsOf('first', 'second', 'gone', 'unsent');
    await publish(await network.openDevice(), cache, urlsOf('second', 'gone', 'unsent', 'new'), shown);
    expect(ownTags(newestOn(network.relays, kind))).toEqual(tagsOf('second', 'unsent', 'new', 'theirs'));
  },
);

interface Case {
  /** The timestamp of the edition that only the silent relay has. */
  readonly theirSecs: number;
  readonly hasOlder: boolean;
  readonly maxAgeSecs?: number;
}

test('several changes that a silent relay has missed are reapplied together', async () => {
  const [silent] = network.relays;
  const [ben, cleo] = ['b'.repeat(64), 'c'.repeat(64)] as [string, string];
  silent.script({ silent: true });
  const device = await network.openDevice();
  for (const edit of [withBlocked(ana), withBlocked(ben), withoutBlocked(ana)]) await updateMuteList(device, edit);
  silent.script();
  silent.add(edition({ kind: 10_000, created_at: nowSeconds() - 60, tags: [ana, cleo].map((key) => ['p', key]) }));
  // The next change finds the newer list and must not be based on that alone.
  await updateMuteList(device, withBlocked('d'.repeat(64)));
  const list = newestOn(network.relays, 10_000);
  expect(ownTags(list)).toContainEqual(['p', cleo]);
  expect(ownTags(list)).not.toContainEqual(['p', ana]);
  expect(await unseal(list)).toEqual([ben, 'd'.repeat(64)].map((key) => ['p', key]));
});

test.each<[string, RelayScript]>([
  ['answers too late', { delayMs: 800 }],
  ['closes the request', { closeRequests: 'error: busy' }],
  ['is down', { down: true }],
])('a newer list is not replaced if its relay %s', async (_, behaviour) => {
  const block = (device: ListAccess) => updateMuteList(device, withBlocked(ana));
  const newest = await writeWithoutNewest({ kind: 10_000, write: block }, behaviour, true);
  expect(newestOn(network.relays, 10_000)).toEqual(newest);
});

const older = (kind: number) => edition({ kind, tags: [['theirs', '1']] });

/** Only the first relay has the newest list, and it behaves as given. */
async function writeWithoutNewest(
  { kind, write }: Pick<Writer, 'kind' | 'write'>,
  behaviour: RelayScript,
  hasOlder: boolean,
): Promise<NostrEvent> {
  const newest = edition({ kind, created_at: nowSeconds() - YEAR_SECS, tags: [['theirs', '2']] });
  network.relays[0].add(newest);
  network.relays[0].script(behaviour);
  if (hasOlder) network.relays[1].add(older(kind));
  await write(await network.openDevice());
  return newest;
}

test('users blocked on two devices at the same time all stay blocked', async () => {
  const ben = 'b'.repeat(64);
  const phone = await network.openDevice();
  await updateMuteList(phone, withBlocked(ana));
  const secs = (newestOn(network.relays, 10_000)?.created_at ?? 0) + 1;
  const theirs = edition({ kind: 10_000, created_at: secs, content: await seal([['p', ben]]) });
  for (const relay of network.relays) relay.add(theirs);
  await repairList(phone, 10_000);
  expect(await unseal(newestOn(network.relays, 10_000))).toEqual([ben, ana].map((key) => ['p', key]));
});

test('a block that another device has removed does not return with the next block', async () => {
  const [ben, cleo] = ['b'.repeat(64), 'c'.repeat(64)] as [string, string];
  const phone = await network.openDevice();
  await updateMuteList(phone, withBlocked(ana));
  const { created_at, tags } = newestOn(network.relays, 10_000)!;
  const addTheirs = async (secs: number, ...blocked: string[]) => {
    const content = await seal(blocked.map((key) => ['p', key]));
    const theirs = edition({ kind: 10_000, created_at: created_at + secs, tags, content });
    for (const relay of network.relays) relay.add(theirs);
  };
  await addTheirs(1);
  await updateMuteList(phone, withBlocked(ben));
  await addTheirs(5, cleo);
  await repairList(phone, 10_000);
  expect(await unseal(newestOn(network.relays, 10_000))).toEqual([cleo, ben].map((key) => ['p', key]));
});

test.each([
  ['both', true],
  ['only the second', false],
])(
  'a user unblocked on another device stays unblocked after two blocks, %s with a silent relay',
  async (_, isSilent) => {
    const [ben, cleo] = ['b'.repeat(64), 'c'.repeat(64)] as [string, string];
    const first = edition({ kind: 10_000, content: await seal([['p', cleo]]) });
    for (const relay of network.relays) relay.add(first);
    const phone = await network.openDevice();
    network.relays[0].script({ silent: isSilent });
    await updateMuteList(phone, withBlocked(ana));
    network.relays[0].script({ silent: true });
    await updateMuteList(phone, withBlocked(ben));
    network.relays[0].script();
    const { created_at, tags } = newestOn(network.relays, 10_000)!;
    const content = await seal([ana, ben].map((key) => ['p', key]));
    for (const relay of network.relays) relay.add(edition({ kind: 10_000, created_at: created_at + 1, tags, content }));
    await repairList(phone, 10_000);
    expect(await unseal(newestOn(network.relays, 10_000))).toEqual([ana, ben].map((key) => ['p', key]));
  },
);

test('further blocks keep the change marks of other devices', async () => {
  const marks = Array.from({ length: 19 }, (_, at) => `device${at}`);
  for (const relay of network.relays) relay.add(edition({ kind: 10_000, tags: [['changes', ...marks]] }));
  const phone = await network.openDevice();
  for (const [minutes, key] of ['a', 'b', 'c'].entries()) {
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + minutes * 120_000 });
    await updateMuteList(phone, withBlocked(key.repeat(64)));
  }
  vi.useRealTimers();
  expect(newestOn(network.relays, 10_000)?.tags.find(([name]) => name === 'changes')).toEqual(
    expect.arrayContaining(marks),
  );
});

test('a relay that has been down for long does not delay a change', async () => {
  const [gone, other] = network.relays;
  gone.script({ down: true });
  loseRelay(gone);
  // Without time-outs, waiting for the lost relay would never end.
  vi.spyOn(AbortSignal, 'timeout').mockReturnValue(new AbortController().signal);
  await updateMuteList(await network.openDevice(), withBlocked(ana));
  expect(await unseal(newestOn([other], 10_000))).toEqual([['p', ana]]);
});

test('concurrent changes are applied one after the other, also to an edition dated in the future', async () => {
  const soon = nowSeconds() + 1_000;
  network.relays[1].add(edition({ kind: 10_000, created_at: soon }));
  const device = await network.openDevice();
  const people = [ana, 'b'.repeat(64)];
  await Promise.all(people.map((person) => updateMuteList(device, withBlocked(person))));
  const list = newestOn(network.relays, 10_000);
  expect(list?.created_at).toBe(soon + 2);
  expect(ownTags(list)).toEqual([]);
  expect(await unseal(list)).toEqual(people.map((person) => ['p', person]));
});
