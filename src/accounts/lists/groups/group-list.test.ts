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

describe('the list', () => {
  const list = parseGroupListTags([
    ['r', `${one}/`],
    ['r', two],
    ['r', two],
    ['group', 'cooks', two, 'Cooks'],
    ['group', 'nowhere', ''],
  ]);
  const cooks = { id: 'cooks', relay: two };
  test.each<[string, GroupListAction, readonly string[], readonly string[]]>([
    ['a server that is there already', { type: 'add-server', url: 'one.example' }, [`${one}/`, two], ['cooks']],
    [
      'a group on a new server',
      { type: 'add-group', ref: { id: 'g', relay: three } },
      [`${one}/`, two, three],
      ['cooks', 'g'],
    ],
    ['a group that leaves', { type: 'remove-group', ref: { ...cooks, relay: `${two}/` } }, [`${one}/`, two], []],
    ['a server that leaves with its groups', { type: 'remove-server', url: 'two.example' }, [`${one}/`], []],
    ['another order', { type: 'reorder-servers', urls: [three, 'two.example'] }, [two, `${one}/`], ['cooks']],
  ])('%s', (_, action, servers, groups) => {
    const next = applyGroupListAction(list, action);
    expect([next.servers, next.groups.map(({ id }) => id)]).toEqual([servers, groups]);
  });
});

describe('on relays', () => {
  let network: AccountNetwork;
  beforeEach(async () => {
    network = await startAccountNetwork();
  });
  afterEach(() => network.close());
  const publish = (event: ReturnType<typeof edition>) => network.relays.forEach((relay) => relay.add(event));

  test('what is public stays public, what is private private, each as another program has written it', async () => {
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
    await changeGroupList(await network.openDevice(), { type: 'add-server', url: three });
    const list = newestOn(network.relays, kind);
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

  test('a list without a private part gets none', async () => {
    publish(edition({ kind, tags: [['r', one]] }));
    await changeGroupList(await network.openDevice(), { type: 'add-server', url: two });
    expect(newestOn(network.relays, kind)).toMatchObject({ content: '' });
    expect(ownTags(newestOn(network.relays, kind))).toEqual([
      ['r', one],
      ['r', two],
    ]);
  });

  test('a server is added although one relay refuses the list, and whoever removes it hears of that', async () => {
    publish(edition({ kind, tags: [['r', one]] }));
    network.relays[1]!.script({ refuseEvents: 'blocked: members only' });
    const device = await network.openDevice();
    await changeGroupList(device, { type: 'add-server', url: two });
    expect(ownTags(newestOn(network.relays, kind))).toHaveLength(2);
    const removal = changeGroupList(device, { type: 'remove-server', url: two });
    await expect(removal).rejects.toBeInstanceOf(PublishQueuedError);
  });

  test('a device that knows a list does not write another because the relays have lost it', async () => {
    const device = await network.openDevice();
    const event = edition({ kind, tags: [['r', one]] });
    await saveGroupListCopy(pubkey, { event, groups: [], servers: [one] });
    const change = changeGroupList(device, { type: 'add-server', url: two });
    await expect(change).rejects.toThrow("Couldn't load your current server list");
    expect(newestOn(network.relays, kind)).toBeUndefined();
  });

  test('an edition that can not be read hides none that can, and is not written over', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    publish(edition({ kind, created_at: 1_000, content: await seal([['r', one]]) }));
    const device = await network.openDevice();
    const readable = await loadGroupList(device, undefined);
    expect(readable).toMatchObject({ servers: [one], wireReady: true });

    publish(edition({ kind, created_at: 2_000, content: 'of another signer' }));
    await vi.waitFor(async () =>
      expect(await loadGroupList(device, readable)).toMatchObject({ servers: [one], wireReady: false }),
    );
    await expect(changeGroupList(device, { type: 'add-server', url: two })).rejects.toThrow('decryption failed');
    // The next start can show the readable list before any relay has answered.
    expect(await bootGroupList(device)).toMatchObject({ servers: [one], wireReady: false });
    expect(await readCachedGroupList(pubkey)).toMatchObject({ event: { created_at: 1_000 } });
  });
});
