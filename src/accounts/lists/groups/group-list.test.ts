/*
 * Checks the group list from the pure edit rules up to publishing and reloading. The first suite
 * feeds actions to applyGroupListAction; the second runs changeGroupList and the loaders against
 * an AccountNetwork, started before each test and closed after it. Its tests put editions on the
 * relays or into the device's copy, make a change, and then look at the outcome and at what the
 * relays or the device hold. fake-indexeddb is imported first so that IndexedDB exists outside a
 * browser.
 */
import 'fake-indexeddb/auto';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { PublishQueuedError } from '#src/core/contracts/errors.ts';
import {
  edition,
  newestOn,
  ownTags,
  pubkey,
  seal,
  startAccountNetwork,
  unseal,
  type AccountNetwork,
} from '../own/account-device.fixture.ts';
import { changeGroupList } from './change-group-list.ts';
import { readCachedGroupList, saveGroupListCopy } from './group-list-copy.ts';
import { applyGroupListAction, parseGroupListTags, type GroupListAction } from './group-list.ts';
import { bootGroupList, loadGroupList } from './load-group-list.ts';

const kind = 10_009;
const [one, two, three] = ['wss://one.example', 'wss://two.example', 'wss://three.example'] as const;

describe('applyGroupListAction', () => {
  // Parses to the servers one/ and two and the group cooks: the repeated server collapses, and the
  // group without a relay is dropped.
  const list = parseGroupListTags([
    ['r', `${one}/`],
    ['r', two],
    ['r', two],
    ['group', 'cooks', two, 'Cooks'],
    ['group', 'nowhere', ''],
  ]);
  const cooks = { id: 'cooks', relay: two };
  // The columns are the title, the action, the expected servers and the expected group ids.
  // Addresses come with and without a scheme or trailing slash to show that the comparison ignores
  // such spelling.
  test.each<[string, GroupListAction, readonly string[], readonly string[]]>([
    ['does not add a server twice', { type: 'add-server', url: 'one.example' }, [`${one}/`, two], ['cooks']],
    [
      'adds a group together with its new server',
      { type: 'add-group', ref: { id: 'g', relay: three } },
      [`${one}/`, two, three],
      ['cooks', 'g'],
    ],
    [
      'removes a group and keeps its server',
      { type: 'remove-group', ref: { ...cooks, relay: `${two}/` } },
      [`${one}/`, two],
      [],
    ],
    ['removes a server together with its groups', { type: 'remove-server', url: 'two.example' }, [`${one}/`], []],
    [
      'reorders servers and ignores unknown ones',
      { type: 'reorder-servers', urls: [three, 'two.example'] },
      [two, `${one}/`],
      ['cooks'],
    ],
  ])('%s', (_, action, servers, groups) => {
    const next = applyGroupListAction(list, action);
    expect([next.servers, next.groups.map(({ id }) => id)]).toEqual([servers, groups]);
  });
});

describe('changeGroupList', () => {
  let network: AccountNetwork;
  beforeEach(async () => {
    network = await startAccountNetwork();
  });
  afterEach(() => network.close());
  // Puts the edition on the relays directly, so the device has to fetch it.
  const publish = (event: ReturnType<typeof edition>) => network.relays.forEach((relay) => relay.add(event));

  test('keeps existing public and private tags, and adds a server to the private ones', async () => {
    const content = await seal([
      ['r', one, 'hint'],
      ['x', '1'],
    ]);
    publish(
      edition({
        kind,
        tags: [
          ['group', 'cooks', two, 'Cooks'],
          ['name', 'Mine'],
        ],
        content,
      }),
    );
    // The old content isn't empty, so the new server goes to the private part.
    await changeGroupList(await network.openDevice(), { type: 'add-server', url: three });
    const list = newestOn(network.relays, kind);
    // Tags that aren't items come first, then servers, then groups, which moves the name tag ahead
    // of cooks. The title Cooks survives because the old tag is reused whole.
    expect(ownTags(list)).toEqual([
      ['name', 'Mine'],
      ['group', 'cooks', two, 'Cooks'],
    ]);
    expect(await unseal(list)).toEqual([
      ['x', '1'],
      ['r', one, 'hint'],
      ['r', three],
    ]);
  });

  test('adds no private part to a list that has none', async () => {
    publish(edition({ kind, tags: [['r', one]] }));
    await changeGroupList(await network.openDevice(), { type: 'add-server', url: two });
    expect(newestOn(network.relays, kind)).toMatchObject({ content: '' });
    expect(ownTags(newestOn(network.relays, kind))).toEqual([
      ['r', one],
      ['r', two],
    ]);
  });

  test('resolves for an added server if one relay refuses the list, but rejects for a removed one', async () => {
    publish(edition({ kind, tags: [['r', one]] }));
    // The second relay refuses the event, which leaves the publish queued instead of complete.
    network.relays[1]!.script({ refuseEvents: 'blocked: members only' });
    const device = await network.openDevice();
    await changeGroupList(device, { type: 'add-server', url: two });
    expect(ownTags(newestOn(network.relays, kind))).toHaveLength(2);
    // Not awaited here, so that the matcher below receives the rejection.
    const removal = changeGroupList(device, { type: 'remove-server', url: two });
    await expect(removal).rejects.toBeInstanceOf(PublishQueuedError);
  });

  test('rejects if the relays lack a list that the device has cached', async () => {
    const device = await network.openDevice();
    // This edition goes only into the device's copy and not to a relay, so it reaches edit as the
    // newest one without counting as stored.
    const event = edition({ kind, tags: [['r', one]] });
    await saveGroupListCopy(pubkey, { event, groups: [], servers: [one] });
    const change = changeGroupList(device, { type: 'add-server', url: two });
    await expect(change).rejects.toThrow("Couldn't load your current server list");
    expect(newestOn(network.relays, kind)).toBeUndefined();
  });

  test('rejects if the newest edition cannot be decrypted, and the last readable list stays shown', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    publish(edition({ kind, created_at: 1_000, content: await seal([['r', one]]) }));
    const device = await network.openDevice();
    const readable = await loadGroupList(device, undefined);
    expect(readable).toMatchObject({ servers: [one], wireReady: true });

    publish(edition({ kind, created_at: 2_000, content: 'of another signer' }));
    // Retried until the device sees the newer edition; then the readable list of 1,000 stays while
    // wireReady turns false.
    await vi.waitFor(async () =>
      expect(await loadGroupList(device, readable)).toMatchObject({ servers: [one], wireReady: false }),
    );
    await expect(changeGroupList(device, { type: 'add-server', url: two })).rejects.toThrow('decryption failed');
    // The next start can show the readable list before any relay has answered.
    expect(await bootGroupList(device)).toMatchObject({ servers: [one], wireReady: false });
    // An unreadable edition isn't written to the copy, so the edition of 1,000 is still there.
    expect(await readCachedGroupList(pubkey)).toMatchObject({ event: { created_at: 1_000 } });
  });
});
