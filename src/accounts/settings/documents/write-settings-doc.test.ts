import 'fake-indexeddb/auto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { nowSeconds, resetClockOffset, setClockOffset } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import {
  type AccountNetwork,
  edition,
  newestOn,
  REFUSES_FUTURE,
  seal,
  startAccountNetwork,
  unseal,
  user,
  YEAR_MS,
} from '../../lists/own/account-device.fixture.ts';
import { SignerSilentError } from '../../signers/signer-silence.ts';
import { ensureSettingsRoot } from '../keys/ensure-settings-root.ts';
import { deriveSettingsKeyring, type SettingsDocName } from '../keys/settings-keyring.ts';
import { readSettingsRoot } from '../keys/read-settings-root.ts';
import { APP_DATA_KIND, settingsRootTags, writeSettingsRoot } from '../keys/settings-root.ts';
import { ancestryOf, shortId } from './ancestry.ts';
import { copyLegacySettingsDocs } from './copy-legacy-settings-docs.ts';
import { legacySettingsDocTag } from './legacy-settings-docs.ts';
import { readSettingsDocVersions, type SettingsDocVersion } from './read-settings-doc.ts';
import { type SettingsDocAccess, signSettingsDoc, writeSettingsDoc } from './write-settings-doc.ts';

let network: AccountNetwork;
beforeEach(async () => {
  network = await startAccountNetwork();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(async () => {
  await network.close();
  vi.restoreAllMocks();
});

const rootEvent = async (root: string, created_at: number): Promise<NostrEvent> =>
  edition({
    kind: APP_DATA_KIND,
    created_at,
    tags: settingsRootTags(),
    content: await user.signer.nip44!.encrypt(user.pubkey, writeSettingsRoot(root)),
  });
const OLD_ROOT = 'a'.repeat(64);
const NEW_ROOT = 'b'.repeat(64);

async function openDevice() {
  const { nostr: pool, eventStore, relays } = await network.openDevice();
  return { pool, store: await eventStore, user, relays };
}
const setUp = async (isExplicit = true): Promise<SettingsDocAccess> => {
  const device = await openDevice();
  return { ...device, keys: await ensureSettingsRoot(device, isExplicit, async () => {}) };
};

test('the settings root is created once, and never stored in plain text', async () => {
  const { keys } = await setUp();
  const { root } = (await unseal(newestOn(network.relays, APP_DATA_KIND))) as { root: string };
  const stored = JSON.stringify(await getLocalDb().kv.list({ prefix: '' }));
  expect(stored).toContain('nip78root:');
  expect(stored).not.toContain(root);
  expect(stored).not.toContain(bytesToHex(keys.keyring!.settings.metadata.secretKey));
  expect((await setUp()).keys.keyring?.id).toBe(keys.keyring?.id);
});

test.each<[string, boolean, boolean, RegExp]>([
  ['the user has not asked for it', false, false, /has not been set up/],
  ['no relay answers', true, true, /No account relay answered/],
])('no settings root is created if %s', async (_, isExplicit, isSilent, reason) => {
  for (const relay of network.relays) relay.script({ silent: isSilent });
  await expect(setUp(isExplicit)).rejects.toThrow(reason);
  expect(network.relays[0].events).toEqual([]);
});

test('no settings root is created while the relay that has one is silent', async () => {
  const others = await setUp();
  await writeSettingsDoc(others, 'metadata', () => ({ mutedWords: ['theirs'] }));
  network.relays[0].clear();
  network.relays[1].script({ silent: true });
  await expect(setUp()).rejects.toThrow('Too few of your relays');
  expect(network.relays[0].events).toEqual([]);
  network.relays[1].script();
  expect((await setUp()).keys.keyring?.id).toBe(others.keys.keyring?.id);
});

test('the settings root is found on a relay that only the account’s relay list names', async () => {
  const [known, named] = network.relays;
  named.add(await rootEvent(OLD_ROOT, 1_000));
  known.add(edition({ kind: 10_002, tags: [['r', named.url]] }));
  const device = { ...(await openDevice()), relays: [known.url] };
  const { keyring } = await ensureSettingsRoot(device, true, async () => {});
  expect(keyring?.id).toBe(deriveSettingsKeyring(OLD_ROOT).id);
});

test('ensureSettingsRoot asks the signer again after a time-out, but not after a refusal', async () => {
  const device = await openDevice();
  await device.store.event(
    edition({ kind: APP_DATA_KIND, tags: [['d', legacySettingsDocTag('rail')]], content: await seal({}) }),
  );
  const signEvent = vi.fn<typeof user.signer.signEvent>();
  const access = { ...device, user: { ...user, signer: { ...user.signer, nip44: user.signer.nip44!, signEvent } } };
  const begin = () => ensureSettingsRoot(access, false, async () => {}).catch(() => {});
  signEvent.mockRejectedValueOnce(new SignerSilentError('late')).mockRejectedValue(new Error('no'));
  for (let tries = 0; tries < 4; tries++) await begin();
  expect(signEvent).toHaveBeenCalledTimes(2);
});

test('documents under an older root are still read, and new editions use the newest root', async () => {
  network.relays[0].add(await rootEvent(OLD_ROOT, 1_000));
  const before = await setUp();
  await writeSettingsDoc(before, 'metadata', () => ({ mutedWords: ['old'] }));
  network.relays[0].add(await rootEvent(NEW_ROOT, 2_000));

  const access = await setUp();
  await access.store.event(await rootEvent(OLD_ROOT, 1_000));
  const keys = await readSettingsRoot(access.store, user.signer, user.pubkey);
  await writeSettingsDoc({ ...access, keys }, 'metadata', ([newest]) => ({ ...newest?.doc, theme: 'light' }));
  const [newest] = await readSettingsDocVersions({ ...access, ...user, keys }, 'metadata');
  expect(newest).toMatchObject({
    event: { pubkey: keys.keyring?.settings.metadata.pubkey },
    doc: { mutedWords: ['old'], theme: 'light' },
  });
});

test('settings of older builds are copied under the first root, each field into its document', async () => {
  const device = await openDevice();
  const everything = {
    theme: 'light',
    mutedWords: 'no list',
    notifLevels: { 't2:a': 'all' },
    readState: { 't2:a': 5 },
  };
  const tags = [['d', legacySettingsDocTag('metadata')]];
  await device.store.event(edition({ kind: APP_DATA_KIND, tags, content: await seal(everything) }));
  const keys = await ensureSettingsRoot(device, false, (created) =>
    copyLegacySettingsDocs({ ...device, keys: created }),
  );

  const { settings } = keys.keyring!;
  const read = async (name: SettingsDocName) => {
    const [newest] = await readSettingsDocVersions({ ...device, ...user, keys }, name);
    expect(newest?.event.pubkey).toBe(settings[name].pubkey);
    return newest?.doc;
  };
  expect(await read('metadata')).toEqual({ theme: 'light', lastSync: expect.any(Number), builtOn: expect.anything() });
  expect(await read('notifications')).toMatchObject({ notifLevels: { 't2:a': 'all' } });
  expect(await read('read-state')).toMatchObject({ readState: { 't2:a': 5 } });
});

test.each<[string, string, RegExp]>([
  ['the newest edition cannot be decrypted', 'unreadable', /Could not decrypt/],
  ['no relay answers', 'all silent', /No account relay answered/],
])('writeSettingsDoc rejects and publishes nothing if %s', async (_, trouble, reason) => {
  const access = await setUp();
  const content = trouble === 'unreadable' ? 'from a newer build' : '';
  network.relays[0].add(edition({ kind: APP_DATA_KIND, tags: [['d', legacySettingsDocTag('rail')]], content }));
  for (const relay of network.relays) relay.script({ silent: trouble === 'all silent' });
  const count = () => network.relays.flatMap(({ events }) => events).length;
  const before = count();
  await expect(writeSettingsDoc(access, 'rail', () => ({ railLayout: [] }))).rejects.toThrow(reason);
  expect(count()).toBe(before);
});

test('a new edition is dated one second after the edition it is based on', async () => {
  const access = await setUp();
  const aheadSecs = nowSeconds() + 500;
  const old = { kind: APP_DATA_KIND, tags: [['d', legacySettingsDocTag('rail')]] };
  network.relays[0].add(
    edition({ ...old, created_at: aheadSecs, content: await seal({ definitions: ['a'], later: 1 }) }),
  );
  const first = await writeSettingsDoc(access, 'rail', () => ({ topicSubscriptions: ['b'] }));
  expect(first?.event.created_at).toBe(aheadSecs + 1);
  // Fields that only a newer build knows are kept.
  expect(first?.doc).toEqual({ definitions: ['a'], topicSubscriptions: ['b'], later: 1 });

  await access.store.remove([{ kinds: [APP_DATA_KIND] }]);
  network.relays[0].clear();
  network.relays[0].add(edition({ ...old, created_at: 1_000, content: await seal({ definitions: ['a'] }) }));
  network.relays[1].script({ silent: true });
  const second = await writeSettingsDoc(access, 'rail', () => ({ topicSubscriptions: ['b'] }));
  expect(second?.event.created_at).toBe(1_001);
});

test('settings dated a year ahead reach relays that refuse such dates, and hide no changes of other devices', async () => {
  const [lax, strict] = network.relays;
  const access = await setUp();
  strict.script(REFUSES_FUTURE);
  setClockOffset(YEAR_MS);
  await writeSettingsDoc(access, 'metadata', () => ({ theme: 'light' })).catch(() => {});
  resetClockOffset();
  // In the same second, only a later date replaces what the relay has.
  for (const word of ['a', 'b', 'c', 'd', 'e', 'f'])
    await writeSettingsDoc(access, 'metadata', () => ({ mutedWords: [word] }));
  const theirs: NostrEvent[] = [];
  const receive = async (createdAtSecs: number) => {
    theirs.push(await signSettingsDoc(access.keys.keyring!.settings.metadata, {}, createdAtSecs, []));
    await access.store.event(theirs.at(-1)!);
  };
  const written = await writeSettingsDoc(access, 'metadata', () => ({ mutedWords: ['rain'] }), {
    onSigned: ({ event }) => receive(event.created_at - 1),
  });
  await receive(nowSeconds() + 30);
  const known = await readSettingsDocVersions({ ...access, ...user }, 'metadata');
  expect(known.map(({ event }) => event.id)).toEqual(expect.arrayContaining(theirs.map(({ id }) => id)));

  lax.clear();
  let found: readonly SettingsDocVersion[] = [];
  await writeSettingsDoc({ ...(await openDevice()), keys: access.keys }, 'metadata', (editions) => {
    found = editions;
    return undefined;
  });
  expect(found).toMatchObject([{ doc: { theme: 'light', mutedWords: ['rain'] } }]);
  // Devices that have the edition with the later date needn't merge this one.
  expect(ancestryOf(found[0]!)).toContain(shortId(written!.event.id));
});
