import { schnorr } from '@noble/curves/secp256k1.js';
import { bytesToHex } from '@noble/hashes/utils.js';
import { beforeEach, expect, test, vi } from 'vitest';
import { bytesToBase64 } from '#src/core/base64.ts';
import type { ChannelId, CommunityId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { KvStore } from '#src/core/contracts/store.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { recipientLocator, wrapEpochKey } from '#src/community/protocol/blobs/key-blobs.ts';
import type { GuestbookHistory } from '#src/community/protocol/guestbook/types.ts';
import { certifierScopeId, writerScopeId } from '#src/community/protocol/keys/entity-ids.ts';
import { deriveChannelStreamKey, deriveChannelWriterKey } from '#src/community/protocol/keys/stream-keys.ts';
import { PERMISSIONS as P } from '#src/community/protocol/roster/permissions.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import type { AccessDelivery, ControlState, WriterLog } from '#src/community/protocol/types.ts';
import { collectWriterMaterial, missingWriterMaterial } from './collect-writer-material.ts';
import { canSendInChannel, resolveWriterBinding, resolveWriterKey } from './writer-binding.ts';
import { signWriterCertificate, writerCertDigest } from '#src/community/protocol/writers/writer-certificate.ts';
import {
  forgetWriterKeys,
  heldCertifierSecret,
  heldWriterKey,
  loadWriterKeys,
  mintedWriterSecrets,
  notePostableSince,
  storeOwnWriterSecret,
} from './writer-keys.ts';

const keyOf = (secret: Uint8Array) => bytesToHex(schnorr.getPublicKey(secret)) as Pubkey;
const bytes = (n: number) => new Uint8Array(32).fill(n);
const [owner, alice, boss, certifier] = [keyOf(bytes(1)), keyOf(bytes(2)), keyOf(bytes(3)), keyOf(bytes(4))];
const community = bytes(7);
const communityId = bytesToHex(community) as CommunityId;
const channelId = bytes(8);
const channel = bytesToHex(channelId) as ChannelId;
const secret = bytes(9);
const pk = deriveChannelWriterKey(secret, channelId, 2).pk;

function logWith(spells: WriterLog['entries'] = []): WriterLog {
  const spell = { kind: 'writer', epoch: 2, pk, root: 0, by: owner, certifier } as const;
  return { channel, entries: [{ at: 100, spell, extra: {} }, ...spells], retired: [], extra: {} };
}

/** Alice may write, the boss manages channels, and everyone else only reads. */
const stateWith = (log: WriterLog): ControlState =>
  controlStateWith({
    ownerHex: owner,
    writers: new Map([[channel, log]]),
    roster: {
      everyone: P.VIEW_CHANNEL,
      roles: [
        { roleId: 'w', name: 'Writer', position: 2, permissions: P.SEND_MESSAGES, scope: { kind: 'server' }, color: 0 },
        { roleId: 'b', name: 'Boss', position: 1, permissions: P.MANAGE_CHANNELS, scope: { kind: 'server' }, color: 0 },
      ],
      grants: [
        { member: alice, roleIds: ['w'] },
        { member: boss, roleIds: ['w', 'b'] },
      ],
    },
  });
const state = stateWith(logWith());
const certificateOf = (member: Pubkey) =>
  signWriterCertificate(bytes(4), writerCertDigest(community, channel, 2, member));

function memoryStore(): KvStore & { readonly values: Map<string, unknown> } {
  const values = new Map<string, unknown>();
  return {
    values,
    get: async (key) => values.get(key),
    set: async (key, value) => void values.set(key, value),
    delete: async (key) => void values.delete(key),
    list: async ({ prefix = '' }) =>
      Array.from(values, ([key, value]) => ({ key, value })).filter(({ key }) => key.startsWith(prefix)),
  };
}

let store = memoryStore();
beforeEach(async () => {
  await runExitResets();
  store = memoryStore();
});

test('mintedWriterSecrets returns the same secrets for each attempt, also after a reload', async () => {
  const mint = () => mintedWriterSecrets(store, communityId, channel, 2);
  const [first, second] = await Promise.all([mint(), mint()]);
  expect(second).toEqual(first);
  await runExitResets();
  expect(await mint()).toEqual(first);
});

test('mintedWriterSecrets rejects if the device cannot store the secrets, and reuses them later', async () => {
  const tried: unknown[] = [];
  const forgetful = { ...store, set: async (_: string, value: unknown) => void tried.push(value) };
  await expect(mintedWriterSecrets(forgetful, communityId, channel, 2)).rejects.toThrow('did not keep');
  const minted = await mintedWriterSecrets(store, communityId, channel, 2);
  expect(tried[0]).toMatchObject({ minted: bytesToHex(minted.secret), mintedCertifier: bytesToHex(minted.certifier) });
});

test('a received writer key is stored with the minted ones, and all are removed with the community', async () => {
  await mintedWriterSecrets(store, communityId, channel, 2);
  await runExitResets();
  await storeOwnWriterSecret(store, communityId, channel, 2, secret);
  await runExitResets();
  expect(heldWriterKey(communityId, logWith())).toBeUndefined();
  await loadWriterKeys(store);
  expect(heldWriterKey(communityId, logWith())).toEqual({ epoch: 2, secret, pk });
  expect(Object.keys([...store.values.values()][0] as object).toSorted()).toEqual([
    'minted',
    'mintedCertifier',
    'secret',
  ]);
  notePostableSince(store, communityId, channel, true, 5);
  await forgetWriterKeys(store, communityId);
  expect([store.values.size, heldWriterKey(communityId, logWith())]).toEqual([0, undefined]);
});

test('notePostableSince returns the time at which the current wait began', () => {
  const note = (eligible: boolean, nowMs: number) => notePostableSince(store, communityId, channel, eligible, nowMs);
  expect([note(true, 5), note(true, 9), note(false, 10), note(true, 11)]).toEqual([5, 5, Number.MAX_SAFE_INTEGER, 11]);
});

const kickedAt = (ms: number): GuestbookHistory => {
  const entry = { ms, state: 'kick', rumorId: 'x' as EventId, fromSnapshot: false } as const;
  return new Map([alice, boss].map((pubkey) => [pubkey, [{ ...entry, pubkey }]]));
};
const stopOf = (writer: Pubkey) => ({ at: 200, spell: { kind: 'stop', writer }, extra: {} }) as const;

test.each<[string, Pubkey, ControlState, GuestbookHistory | undefined, boolean]>([
  ['allows a writer with key and certificate', alice, state, undefined, true],
  ['forbids a writer who was stopped', alice, stateWith(logWith([stopOf(alice)])), undefined, false],
  ['forbids a writer who was kicked', alice, state, kickedAt(150), false],
  ['allows a manager who was kicked', boss, state, kickedAt(150), true],
  ['forbids a member without the permission to send', certifier, state, undefined, false],
  ['forbids a member with another member’s certificate', owner, state, undefined, false],
])('canSendInChannel %s', async (_, me, control, history, can) => {
  const cert = me === owner ? certificateOf(alice) : certificateOf(me);
  await storeOwnWriterSecret(store, communityId, channel, 2, secret, cert);
  expect(resolveWriterKey(control, community, channel, me, history) !== undefined).toBe(can);
  expect(canSendInChannel(control, community, channel, me, history)).toBe(can);
});

test('resolveWriterBinding signs messages with the writer key, and reactions with the channel key', async () => {
  const cert = certificateOf(alice);
  await storeOwnWriterSecret(store, communityId, channel, 2, secret, cert);
  const group = deriveChannelStreamKey(bytes(5), channelId, 0);
  const bind = (kind: number, control: ControlState | undefined) =>
    resolveWriterBinding(group, kind, control, community, channel, alice);
  expect(bind(9, state)).toEqual({
    group: { sk: deriveChannelWriterKey(secret, channelId, 2).sk, pk, convKey: group.convKey },
    tags: [
      ['wepoch', '2'],
      ['wcert', cert],
    ],
  });
  expect(bind(7, state)).toEqual({ group, tags: [] });
  expect(bind(9, undefined)).toEqual({ group, tags: [] });
  expect(bind(9, stateWith(logWith([{ at: 200, spell: { kind: 'open' }, extra: {} }])))).toEqual({ group, tags: [] });
  await runExitResets();
  expect(bind(9, state)).toBeUndefined();
});

test('collectWriterMaterial takes keys and certificates from deliveries only if they are valid', async () => {
  const blobFor = (scopeId: Uint8Array, key: Uint8Array) => ({
    locator: recipientLocator(owner, boss, bytesToHex(scopeId), 2).toUpperCase(),
    wrapped: bytesToBase64(wrapEpochKey(scopeId, 2, key)),
  });
  const delivery = (scopeId: Uint8Array, writer: Pubkey, key: Uint8Array, certs: AccessDelivery['certs'] = []) => ({
    deliverer: owner,
    form: 'access',
    scopeIdHex: bytesToHex(scopeId),
    newEpoch: 2n,
    writer,
    certs,
    blobs: [blobFor(scopeId, key)],
  });
  const writerScope = writerScopeId(channelId);
  const cert = certificateOf(boss);
  const wrongKey = delivery(writerScope, pk, bytes(99), [[boss, certificateOf(alice)]]);
  const deliveries = [
    wrongKey,
    delivery(writerScope, pk, secret, [[boss, cert]]),
    delivery(certifierScopeId(channelId), certifier, bytes(4)),
  ];
  const decrypt = vi.fn<(sender: Pubkey, text: string) => Promise<string>>(async (_, text) => text);
  const collect = (from: readonly AccessDelivery[]) =>
    collectWriterMaterial(store, from, state, community, channel, boss, decrypt);

  expect(missingWriterMaterial(state, community, channel, boss)).toEqual({
    epoch: 2,
    pk,
    key: true,
    cert: true,
    certifier: true,
  });
  expect([await collect([wrongKey]), await collect([wrongKey]), decrypt.mock.calls.length]).toEqual([false, false, 1]);
  expect(await collect(deliveries)).toBe(true);
  expect(missingWriterMaterial(state, community, channel, boss)).toBeUndefined();
  expect(resolveWriterKey(state, community, channel, boss)).toMatchObject({ epoch: 2, cert });
  expect(heldCertifierSecret(communityId, logWith(), 2)).toEqual(bytes(4));
});
