import { bytesToHex } from '@noble/hashes/utils.js';
import { getPublicKey } from 'nostr-tools/pure';
import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { CommunityFixture, idOf } from '#src/community/protocol/editions/community.fixture.ts';
import { buildSnapshotRumors } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import { serializeChannelSync } from '#src/community/protocol/roster/overwrite-content.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import {
  serializeEveryone,
  serializeRoleDeletion,
  serializeRoleV2,
} from '#src/community/protocol/roster/role-content.ts';
import type { ControlEdition, PlainRumor } from '#src/community/protocol/types.ts';
import { toPlainRumor } from '#src/community/sync/store/community-store.ts';
import { auditRowOf } from './audit-row.ts';
import { keyChangesOf } from './key-changes.ts';
import { classifyEditionValidity, editionsToList } from './classify-edition-validity.ts';

const bytes = (value: number) => new Uint8Array(32).fill(value);
const edition = (id: number, version: bigint, hash: number, prevHash?: number) =>
  ({
    entityId: bytes(9),
    rumorId: bytes(id),
    version,
    selfHash: bytes(hash),
    ...(prevHash && { prevHash: bytes(prevHash) }),
  }) as ControlEdition;

test('classifyEditionValidity follows the chain of editions behind the current one', () => {
  const [first, second, third, rival] = [
    edition(1, 1n, 11),
    edition(2, 2n, 12, 11),
    edition(3, 3n, 13, 12),
    edition(4, 3n, 14, 12),
  ] as const;
  const all = [first, second, third, rival];
  const headEditions = new Map([[bytesToHex(bytes(9)), third]]) as never;
  const validityOf = (editions: readonly ControlEdition[]) => [
    ...classifyEditionValidity(editions, { headEditions }).values(),
  ];
  expect(validityOf(all)).toEqual(['superseded', 'superseded', 'current', 'dropped']);
  // The chain ends where an edition is missing.
  expect(validityOf([first, third])).toEqual(['dropped', 'current']);
  expect(new Set(classifyEditionValidity(all, undefined).values())).toEqual(new Set(['unknown']));
});

test('editionsToList omits rejected editions by strangers', () => {
  const [known, stranger] = ['a', 'b'].map((letter) => letter.repeat(64) as Pubkey);
  const editions = [known, stranger, stranger].map((author, at) => ({ ...edition(at, 1n, at), author: author! }));
  const validity = new Map(
    editions.map(({ rumorId }, at) => [bytesToHex(rumorId), at < 2 ? 'dropped' : 'superseded'] as const),
  );
  expect(editionsToList(editions, validity, ({ author }) => author === known)).toEqual([editions[0], editions[2]]);
});

const NOWHERE = { community: undefined, state: undefined };

test('auditRowOf describes changes of roles and categories, and those of an unknown kind', () => {
  const community = new CommunityFixture(true);
  const { ids, owner } = community;
  const said = (vsk: string, entity: string, content: string) => {
    const edition = community.write(owner, vsk, entity, content);
    const { action, details } = auditRowOf(edition, NOWHERE, new Map());
    return [action, ...details].join(' | ');
  };
  const role = { roleId: idOf('a'), name: 'Cooks', rank: 'm', permissions: PERMISSIONS.KICK, color: 0 };
  expect([
    said(EDITION.role, ids.everyone, serializeEveryone(0n)),
    said(EDITION.role, role.roleId, serializeRoleV2(role)),
    said(EDITION.role, role.roleId, serializeRoleDeletion(role.roleId)),
    said(EDITION.category, idOf('b'), JSON.stringify({ name: 'Roof' })),
    said(EDITION.category, idOf('b'), JSON.stringify({ name: 'Roof', deleted: true })),
    said(EDITION.category, idOf('e'), JSON.stringify({ name: 'x'.repeat(60_000) })),
    said(EDITION.channelSync, idOf('c'), serializeChannelSync(idOf('d'), idOf('b'))),
    said('99', idOf('c'), '{}'),
  ]).toEqual([
    'changed what every member may do | Permissions: no permissions',
    'created a role | Name: Cooks | Permissions: Kick members',
    'deleted a role',
    'created a category | Name: Roof',
    'deleted a category | Name: Roof',
    `created a category | Name: ${'x'.repeat(120)}…`,
    'changed permissions',
    "changed something that this version doesn't know",
  ]);
});

const schnorrKey = getPublicKey(bytes(1)) as Pubkey;

test('keyChangesOf returns each change of keys once, with its author', () => {
  const [owner, guest, ...streams] = ['a', 'b', 'c', 'd'].map((letter) => letter.repeat(64) as Pubkey);
  const partOf = (author: Pubkey, streamPk: Pubkey, ms: number): PlainRumor[] =>
    buildSnapshotRumors(author, [schnorrKey], 'e'.repeat(64), ms).map((rumor) => ({
      ...toPlainRumor(rumor),
      streamPk,
    }));
  const rumors = [
    ...partOf(owner!, streams[0]!, 5_000),
    ...partOf(owner!, streams[0]!, 4_000),
    ...partOf(owner!, streams[1]!, 9_000),
    ...partOf(guest!, streams[1]!, 8_000),
  ];
  const context = {
    nowMs: 10_000,
    canKick: () => false,
    snapshotAuthorityOf: new Map(streams.map((pk) => [pk, owner!])),
  };
  const changes = keyChangesOf(rumors, context).map(({ author, createdAt }) => [author, createdAt]);
  expect(changes).toEqual([
    [owner, 4],
    [owner, 9],
  ]);
});
