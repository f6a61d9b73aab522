import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import answers from '../known-answers.json' with { type: 'json' };
import {
  banListEntityId,
  communityIdOf,
  epochKeyCommitment,
  grantEntityId,
  overwriteTargetBytes,
  pinsEntityId,
  tenureEntityId,
  verifyCommunityId,
  writerScopeId,
} from './entity-ids.ts';
import { combineIds, keyInfo, parseEpoch, parseHex32 } from './key-info.ts';
import {
  clearStreamKeys,
  deriveStreamKey,
  exportStreamKeys,
  restoreStreamKeys,
  setStreamKeyPersistHook,
} from './stream-key-memo.ts';
import {
  deriveChannelStreamKey,
  deriveControlSignerKey,
  deriveControlStreamKey,
  deriveDissolvedStreamKey,
  deriveGuestbookStreamKey,
} from './stream-keys.ts';

const { inputs } = answers;
const [owner, member, root, controlRoot, channelId, salt, communityId] = [
  inputs.owner,
  inputs.member,
  inputs.communityRoot,
  inputs.controlRoot,
  inputs.channelId,
  inputs.ownerSalt,
  answers.communityIdOf,
].map(hexToBytes) as [Uint8Array, Uint8Array, Uint8Array, Uint8Array, Uint8Array, Uint8Array, Uint8Array];

beforeEach(() => {
  clearStreamKeys();
  setStreamKeyPersistHook(() => undefined);
});

describe('derived ids and keys match the reference values', () => {
  test.each([
    ['communityIdOf', communityIdOf(owner, salt), answers.communityIdOf],
    ['combineIds of a text', combineIds('role', channelId), answers.combineIds[0]?.result],
    ['combineIds of bytes', combineIds(member, owner), answers.combineIds[1]?.result],
    ['epochKeyCommitment', epochKeyCommitment(2, root), answers.epochKeyCommitment.result],
    ['grantEntityId', grantEntityId(communityId, member), answers.ids['grantEntityId(communityId, member)']],
    ['banListEntityId', banListEntityId(communityId), answers.ids['banListEntityId(communityId)']],
    ['pinsEntityId', pinsEntityId(communityId, channelId), answers.ids['pinsEntityId(communityId, channelId)']],
    [
      'tenureEntityId',
      tenureEntityId(communityId, member, owner),
      answers.ids['tenureEntityId(communityId, member, owner)'],
    ],
    ['writerScopeId', writerScopeId(channelId), answers.ids['writerScopeId(channelId)']],
  ])('%s', (_, bytes, hex) => expect(bytesToHex(bytes)).toBe(hex));

  test.each([
    ['deriveChannelStreamKey(communityRoot, channelId, 2)', () => deriveChannelStreamKey(root, channelId, 2)],
    ['deriveControlStreamKey(communityRoot, communityId, 0)', () => deriveControlStreamKey(root, communityId, 0)],
    ['deriveControlSignerKey(controlRoot, communityId, 0)', () => deriveControlSignerKey(controlRoot, communityId, 0)],
    ['deriveGuestbookStreamKey(communityRoot, communityId, 0)', () => deriveGuestbookStreamKey(root, communityId, 0)],
    ['deriveDissolvedStreamKey(communityId)', () => deriveDissolvedStreamKey(communityId)],
  ] as const)('%s', (name, derive) => {
    const { pk, convKey } = derive();
    expect({ pk, convKey: bytesToHex(convKey) }).toEqual(answers.streamKeys[name]);
  });
});

test('verifyCommunityId checks the owner and salt, and ignores the case of the id', () => {
  expect(verifyCommunityId(answers.communityIdOf.toUpperCase(), inputs.owner, inputs.ownerSalt)).toBe(true);
  expect(verifyCommunityId(answers.communityIdOf, inputs.member, inputs.ownerSalt)).toBe(false);
  expect(verifyCommunityId('x', 'y', 'z')).toBe(false);
});

test.each([
  ['a key of 31 bytes', () => deriveChannelStreamKey(root.slice(1), channelId, 0), 'secret must be 32 bytes, got 31'],
  ['an id of 3 bytes', () => keyInfo('tavrine/acl', new Uint8Array(3)), 'id must be 32 bytes, got 3'],
  ['63 hex digits', () => parseHex32('a'.repeat(63)), 'invalid 64-char hex (got 63 chars)'],
  [
    'a role overwrite without an id',
    () => overwriteTargetBytes(communityId, 'role'),
    'overwrite target role needs an id',
  ],
  [
    'a target id of 2 bytes',
    () => overwriteTargetBytes(communityId, 'role', new Uint8Array(2)),
    'target must be 32 bytes, got 2',
  ],
])('deriving keys and ids throws for %s', (_, call, message) => expect(call).toThrow(message));

test.each([
  ['0', 0n],
  ['18446744073709551615', 18446744073709551615n],
  ['18446744073709551616', undefined],
  ['007', undefined],
  ['-1', undefined],
  ['', undefined],
])('parseEpoch reads %j as %s', (text, epoch) => expect(parseEpoch(text)).toBe(epoch));

describe('the stream key cache', () => {
  test('returns the same key for an epoch, and another key without an epoch', () => {
    const key = deriveStreamKey('tavrine/channel', root, channelId, 0);
    expect(deriveStreamKey('tavrine/channel', root, channelId, '0')).toBe(key);
    expect(deriveStreamKey('tavrine/channel', root, channelId).pk).not.toBe(key.pk);
  });

  test('restores the keys of the last visit without notifying the listener', () => {
    const { pk, convKey } = deriveChannelStreamKey(root, channelId, 2);
    const saved: unknown[] = JSON.parse(JSON.stringify(exportStreamKeys(10)));
    clearStreamKeys();
    const changed = vi.fn<() => void>();
    setStreamKeyPersistHook(changed);
    restoreStreamKeys([null, { h: 'x' }, ...saved]);
    expect(exportStreamKeys(10)).toEqual(saved);

    const again = deriveChannelStreamKey(root, channelId, 2);
    expect([again.pk, again.convKey]).toEqual([pk, convKey]);
    expect(changed).not.toHaveBeenCalled();
    expect(exportStreamKeys(10)).toEqual(saved);
  });

  test('exports the latest keys, with the conversation key only if it was used', () => {
    const changed = vi.fn<() => void>();
    setStreamKeyPersistHook(changed);
    const keys = [1, 2, 3].map((epoch) => deriveChannelStreamKey(root, channelId, epoch));
    expect(changed).toHaveBeenCalledTimes(3);
    const ck = bytesToHex(keys[2]!.convKey);
    expect(changed).toHaveBeenCalledTimes(4);
    const exported = exportStreamKeys(2);
    expect(exported.map(({ pk }) => pk)).toEqual([keys[1]!.pk, keys[2]!.pk]);
    expect(exported.map((entry) => entry.ck)).toEqual([undefined, ck]);
  });
});
