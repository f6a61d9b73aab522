import 'fake-indexeddb/auto';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { TooLargeError } from '#src/core/contracts/errors.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { listOutbox } from '#src/core/publish/outbox.ts';
import { dismissToast, presentToasts, type Toast } from '#src/shell/ui/toasts/toast.ts';
import { SignerSilentError } from '../../signers/signer-silence.ts';
import type { ListAccess } from '../own/read-list.ts';
import {
  edition,
  newestOn,
  ownTags,
  pubkey,
  seal,
  startAccountNetwork,
  unseal,
  user,
  type AccountNetwork,
} from '../own/account-device.fixture.ts';
import { changeBlock, finishBlocks } from './change-block.ts';
import { loadMuteList, reconcileMuteList } from './load-mute-list.ts';
import { changeLocalBlocks, readLocalBlocks, withLocalBlocks } from './local-blocks.ts';
import { loadMuteListCopy, parseMuteListCopy, saveMuteListCopy } from './mute-list-copy.ts';
import { withBlocked, withoutBlocked } from './mute-list.ts';
import { updateMuteList } from './update-mute-list.ts';

const kind = 10_000;
const [ana, ben, cem] = ['a', 'b', 'c'].map((letter) => letter.repeat(64)) as [string, string, string];

const show = async () => {};

let network: AccountNetwork;
beforeEach(async () => {
  network = await startAccountNetwork();
});
afterEach(() => network.close());

function watchToasts(): readonly Toast[] {
  const toasts: Toast[] = [];
  const stop = presentToasts({ show: (toast) => void toasts.push(toast), dismiss: () => {} });
  onTestFinished(() => {
    for (const { id } of toasts) dismissToast(id);
    stop();
  });
  return toasts;
}

const publish = async (event: ReturnType<typeof edition>) => network.relays.forEach((relay) => relay.add(event));

test('updateMuteList unblocks a user in public and private tags, and keeps all other tags', async () => {
  const hidden = [['p', ana], ['word', 'spoiler'], ['p', ben, 'wss://hint.example'], 'not a tag'];
  await publish(
    edition({
      kind,
      tags: [
        ['p', ana],
        ['t', 'news'],
      ],
      content: await seal(hidden),
    }),
  );
  const device = await network.openDevice();
  await vi.waitFor(async () =>
    expect(await loadMuteList(device)).toEqual({ pubkeys: [ana, ben], wireReady: true, configReady: true }),
  );

  const updated = await updateMuteList(device, withoutBlocked(ana));
  expect(updated?.pubkeys).toEqual([ben]);
  const list = newestOn(network.relays, kind);
  expect(ownTags(list)).toEqual([['t', 'news']]);
  expect(await unseal(list)).toEqual([
    ['word', 'spoiler'],
    ['p', ben, 'wss://hint.example'],
  ]);
  // Nothing has changed, so nothing is published.
  expect(await updateMuteList(device, withoutBlocked(cem))).toBeUndefined();
  expect(await updateMuteList(device, withBlocked(ben))).toBeUndefined();
  expect(newestOn(network.relays, kind)).toEqual(list);
});

test('a list in the old encryption keeps its blocks, and is written in the new encryption', async () => {
  const content = await user.signer.nip04!.encrypt(pubkey, JSON.stringify([['p', ana]]));
  await publish(edition({ kind, content }));
  const device = await network.openDevice();
  await vi.waitFor(async () => expect(await loadMuteList(device)).toMatchObject({ pubkeys: [ana], wireReady: true }));
  await updateMuteList(device, withBlocked(ben));
  expect(await unseal(newestOn(network.relays, kind))).toEqual([ana, ben].map((key) => ['p', key]));
});

test('a block that all relays refuse stays applied, and is cached for the next start', async () => {
  const device = await network.openDevice();
  for (const relay of network.relays) relay.script({ refuseEvents: 'error: disk full' });
  const blocked = await updateMuteList(device, withBlocked(ana));
  expect(blocked?.pubkeys).toEqual([ana]);
  expect(await loadMuteListCopy(pubkey)).toEqual({ pubkeys: [ana], version: expect.objectContaining({}) as unknown });
  await vi.waitFor(async () => expect(await loadMuteList(device)).toMatchObject({ pubkeys: [ana], wireReady: true }));
});

describe('updateMuteList rejects', () => {
  const withoutNip44 = (access: ListAccess): ListAccess => {
    const signer: Signer = {
      getPublicKey: () => user.signer.getPublicKey(),
      signEvent: (template) => user.signer.signEvent(template),
    };
    return { ...access, user: { ...user, signer } };
  };
  test.each([
    ['if the private part cannot be decrypted', 'not encrypted', (access: ListAccess) => access, "Couldn't read your"],
    ['if the signer cannot encrypt', '', withoutNip44, "Your way of signing in can't encrypt"],
  ])('%s', async (_, content, change, message) => {
    await publish(edition({ kind, content }));
    const device = await network.openDevice();
    await expect(updateMuteList(change(device), withBlocked(ana))).rejects.toThrow(message);
    expect(newestOn(network.relays, kind)?.content).toBe(content);
  });

  test('if the cached list is newer than every list on the relays', async () => {
    await publish(edition({ kind, created_at: 1_000 }));
    const device = await network.openDevice();
    await saveMuteListCopy(pubkey, [ben], { id: 'e', created_at: 2_000 });
    await expect(updateMuteList(device, withBlocked(ana))).rejects.toThrow("Couldn't load your");
    expect(newestOn(network.relays, kind)?.created_at).toBe(1_000);
  });
});

test('a newer list from a relay replaces the cached blocks, also while another relay is silent', async () => {
  await publish(edition({ kind, created_at: 2_000, tags: [['p', ben]] }));
  network.relays[0].script({ silent: true });
  const device = await network.openDevice();
  await saveMuteListCopy(pubkey, [ana], { id: 'e', created_at: 1_000 });
  expect(await loadMuteList(device)).toEqual({ pubkeys: [ben], wireReady: false, configReady: true });
  await vi.waitFor(async () => expect(await loadMuteListCopy(pubkey)).toMatchObject({ pubkeys: [ben] }));
});

test.each([
  ['uses a newer cached list if all relays have answered', { id: 'e', created_at: 2_001 }, true, [ana], true],
  ['merges a newer cached list while a relay is silent', { id: 'e', created_at: 2_001 }, false, [ana, ben], false],
  ['ignores an older cached list', { id: 'e', created_at: 1_999 }, true, [ben], true],
  ['merges a cached list without a version', undefined, true, [ana, ben], false],
])('reconcileMuteList %s', (_, version, isComplete, pubkeys, wireReady) => {
  const newest = edition({ kind, created_at: 2_000 });
  const copy = { pubkeys: [ana], ...(version && { version }) };
  const data = reconcileMuteList({ newest, isComplete, pubkeys: [ben], isReadable: true }, copy);
  expect(data).toEqual({ pubkeys, wireReady, configReady: true });
});

test.each<[unknown, object]>([
  [[ana, 1], { pubkeys: [ana] }],
  [{ pubkeys: [ana, null], version: { id: 'e', created_at: '1' } }, { pubkeys: [ana] }],
  [null, { pubkeys: [] }],
])('parseMuteListCopy reads the cached value %o', (stored, copy) => expect(parseMuteListCopy(stored)).toEqual(copy));

describe('a full block list', () => {
  const people = (count: number, from = 0) =>
    Array.from({ length: count }, (_, at) => String(from + at).padStart(64, '0'));
  const tagsOf = (pubkeys: readonly string[]) => pubkeys.map((person) => ['p', person]);
  const refuseLong = () => {
    const refuseEvents = (event: object) => (JSON.stringify(event).length > 65_536 ? 'no, thanks' : undefined);
    for (const relay of network.relays) relay.script({ refuseEvents });
  };
  const blockedOn = async (device: ListAccess) => {
    const { pubkeys } = await loadMuteList(device);
    return withLocalBlocks(pubkeys, await readLocalBlocks(pubkey));
  };

  test.each([
    ['that relays refuse as too long', 561],
    ['that is too long to encrypt', 897],
  ])('%s stays unchanged, and further blocks are stored on this device only', async (_, count) => {
    const list = edition({ kind, content: await seal(tagsOf(people(count))) });
    await publish(list);
    refuseLong();
    const device = await network.openDevice();
    // The page was closed before it found the list to be full.
    await changeLocalBlocks(pubkey, () => ({ [ana]: { isBlocked: true } }));
    const toasts = watchToasts();
    await finishBlocks(device, show);
    expect(toasts.map(({ title }) => title)).toEqual(['Your block list is full']);
    await changeBlock(device, ana, true, show);
    expect(newestOn(network.relays, kind)).toEqual(list);
    expect(await listOutbox()).toEqual([]);
    const blocked = await blockedOn(device);
    expect([blocked.size, blocked.has(ana)]).toEqual([count + 1, true]);
    // The next start can't publish it either.
    await finishBlocks(device, show);
    await changeBlock(device, ana, false, show);
    expect((await blockedOn(device)).has(ana)).toBe(false);
  });

  test('that a remote signer can not read stays as it is, and further people are blocked on this device', async () => {
    const list = edition({ kind, content: await seal(tagsOf([ben])) });
    await publish(list);
    const device = await network.openDevice();
    const tooLarge = new TooLargeError('signer', 'This is too large for your remote signer');
    const decrypt = vi.spyOn(user.signer.nip44!, 'decrypt').mockRejectedValue(tooLarge);
    onTestFinished(() => decrypt.mockRestore());
    expect(await loadMuteList(device)).toMatchObject({ pubkeys: [], isUnreadable: true });
    const toasts = watchToasts();
    await changeBlock(device, ana, true, show);
    expect(toasts).toMatchObject([
      { description: expect.stringContaining('log in with a browser extension') as string },
    ]);
    expect(await readLocalBlocks(pubkey)).toEqual({ [ana]: { isBlocked: true, isOnlyHere: true } });
    await changeBlock(device, ana, false, show);
    expect(await readLocalBlocks(pubkey)).toEqual({});
    await expect(changeBlock(device, ben, false, show)).rejects.toThrow('Log in with a browser extension');
    expect(newestOn(network.relays, kind)).toEqual(list);
  });

  test('in the old encryption, which has no length limit, can still be shortened', async () => {
    const content = await user.signer.nip04!.encrypt(pubkey, JSON.stringify(tagsOf(people(1_500))));
    await publish(edition({ kind, content }));
    const device = await network.openDevice();
    await changeBlock(device, people(1)[0]!, false, show);
    const { pubkeys } = await loadMuteList(device);
    expect([pubkeys.length, newestOn(network.relays, kind)?.content.includes('?iv=')]).toEqual([1_499, true]);
  });

  test('that waits for busy relays keeps its new block', async () => {
    await publish(edition({ kind, content: await seal(tagsOf(people(700))) }));
    const device = await network.openDevice();
    for (const relay of network.relays) relay.script({ refuseEvents: 'rate-limited: slow down' });
    await changeBlock(device, ana, true, show);
    for (const relay of network.relays) relay.script();
    await changeBlock(device, ben, true, show);
    expect(await unseal(newestOn(network.relays, kind))).toEqual(tagsOf([...people(700), ana, ben]));
  });

  test('that an older version has cached although relays refuse it can still be changed', async () => {
    await publish(edition({ kind, content: await seal(tagsOf(people(500))) }));
    refuseLong();
    const device = await network.openDevice();
    const earlier = edition({ kind, created_at: 1_999, content: await seal(tagsOf(people(599, 1))) });
    const refused = edition({ kind, created_at: 2_000, content: await seal(tagsOf(people(600, 1))) });
    for (const event of [earlier, refused]) await (await device.eventStore).event(event);
    await saveMuteListCopy(pubkey, people(600, 1), refused);
    expect(await blockedOn(device)).toEqual(new Set(people(600, 1)));
    await changeBlock(device, people(1, 1)[0]!, false, show);
    expect(await unseal(newestOn(network.relays, kind))).toEqual([['p', people(1)[0]], ...tagsOf(people(498, 2))]);
    // Unblocked in the refused edition.
    await finishBlocks(device, show);
    expect(await unseal(newestOn(network.relays, kind))).toEqual(tagsOf(people(498, 2)));
    expect(await blockedOn(device)).toEqual(new Set(people(599, 2)));
  });

  test('that an older version has cached does not take back a later block from another device', async () => {
    await publish(edition({ kind, created_at: 3_000, content: await seal(tagsOf([ana, ben])) }));
    const device = await network.openDevice();
    const refused = edition({ kind, created_at: 2_000, content: await seal(tagsOf(people(600))) });
    await (await device.eventStore).event(refused);
    await saveMuteListCopy(pubkey, people(600), refused);
    expect(await blockedOn(device)).toEqual(new Set([ana, ben, ...people(600)]));
    await finishBlocks(device, show);
    expect(await unseal(newestOn(network.relays, kind))).toEqual(tagsOf([ana, ben]));
  });
});

test('changes that a closed page left weeks ago are not published, and such blocks stay on this device', async () => {
  const list = edition({ kind, content: await seal([['p', ben]]) });
  await publish(list);
  const device = await network.openDevice();
  const madeMs = Date.now() - 30 * 86_400_000;
  await changeLocalBlocks(pubkey, () => ({ [ana]: { isBlocked: true, madeMs }, [ben]: { isBlocked: false, madeMs } }));
  await finishBlocks(device, show);
  expect(newestOn(network.relays, kind)).toEqual(list);
  expect(withLocalBlocks([ben], await readLocalBlocks(pubkey))).toEqual(new Set([ana, ben]));
});

test('a user who is only blocked on this device stays blocked if unblocking fails', async () => {
  const device = await network.openDevice();
  const blocks = { [ana]: { isBlocked: true, isOnlyHere: true } };
  await changeLocalBlocks(pubkey, () => blocks);
  for (const relay of network.relays) relay.script({ silent: true });
  await expect(changeBlock(device, ana, false, show)).rejects.toThrow("Couldn't load your");
  expect(await readLocalBlocks(pubkey)).toEqual(blocks);
});

test.each([
  ['a block', true, []],
  ['an unblock', false, [['p', ana]]],
])(
  '%s is published later if the page was closed before, as soon as a relay and the signer answer',
  async (_, isBlocked, before) => {
    await publish(edition({ kind, content: await seal(before) }));
    const device = await network.openDevice();
    for (const relay of network.relays) relay.script({ silent: true });
    const changing = changeBlock(device, ana, isBlocked, show);
    changing.catch(() => {});
    const noted = { [ana]: { isBlocked } };
    await vi.waitFor(async () => expect(await readLocalBlocks(pubkey)).toMatchObject(noted));
    await expect(changing).rejects.toThrow();
    expect(await readLocalBlocks(pubkey)).toEqual({});
    // A closed page leaves the note.
    await changeLocalBlocks(pubkey, () => noted);
    await finishBlocks(device, show);
    expect(await readLocalBlocks(pubkey)).toEqual(noted);
    for (const relay of network.relays) relay.script();
    vi.spyOn(user.signer, 'signEvent').mockRejectedValueOnce(new SignerSilentError('Signer timed out'));
    await finishBlocks(device, show);
    expect(await readLocalBlocks(pubkey)).toEqual(noted);
    await finishBlocks(device, show);
    expect(await unseal(newestOn(network.relays, kind))).toEqual(isBlocked ? [['p', ana]] : []);
    expect(await readLocalBlocks(pubkey)).toEqual({});
  },
);

test('a block that the signer refuses is not tried again, and the user reads why, also at the next start', async () => {
  const toasts = watchToasts();
  const device = await network.openDevice();
  const refuse = () => vi.spyOn(user.signer, 'signEvent').mockRejectedValueOnce(new Error('declined'));
  refuse();
  await expect(changeBlock(device, ana, true, show)).rejects.toThrow('declined');
  expect(await readLocalBlocks(pubkey)).toEqual({});
  await changeLocalBlocks(pubkey, () => ({ [ana]: { isBlocked: true } }));
  refuse();
  await finishBlocks(device, show);
  expect(toasts).toMatchObject([{ title: "Couldn't block", description: 'declined' }]);
  expect(await readLocalBlocks(pubkey)).toEqual({});
});
