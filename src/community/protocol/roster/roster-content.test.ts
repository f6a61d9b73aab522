import { expect, test } from 'vitest';
import type { Role } from '../types.ts';
import { parseGrant, serializeGrant } from './grant-content.ts';
import {
  type ChannelSync,
  parseChannelSync,
  parseOverwrite,
  serializeChannelSync,
  serializeOverwrite,
} from './overwrite-content.ts';
import { PERMISSIONS } from './permissions.ts';
import {
  type EveryonePermissions,
  parseEveryone,
  parseRoleV1,
  parseRoleV2,
  serializeEveryone,
  serializeRoleDeletion,
  serializeRoleV1,
  serializeRoleV2,
} from './role-content.ts';
import { parseTenure, serializeTenure } from './tenure-content.ts';

const A = 'a'.repeat(64);
const B = 'b'.repeat(64);
const MAX = '18446744073709551615';

const roleV1 = `{"role_id":"${A}","name":"Crew","position":3,"permissions":"${MAX}","scope":{"kind":"server"}}`;
const roleV2 = `{"role_id":"${A}","name":"Crew","rank":"V","permissions":"8","color":255,"display":true,"mentionable":false}`;
const overwrite = `{"scope":"${A}","target":{"kind":"role","id":"${B}"},"allow":"8193","deny":"0"}`;
const tenure = `{"member":"${A}","sealed":[{"rank":"V","permissions":"8","heads":["${B}"]}]}`;

/** Each row changes one thing in the valid content. */
test.each([
  [
    'parseRoleV1',
    parseRoleV1,
    roleV1,
    [
      ['"position":3', '"position":"3"'],
      ['"position":3', '"position":0'],
      ['"position":3', '"position":3.0'],
      [MAX, '18446744073709551616'],
      [`"permissions":"${MAX}"`, '"permissions":-1'],
      ['{"kind":"server"}', '{"kind":"channel"}'],
      ['"name":"Crew"', '"name":"Crew","name":"Crew"'],
      ['"Crew"', '"\\ud800"'],
      ['"scope"', '"color":4294967296,"scope"'],
    ],
  ],
  [
    'parseRoleV2',
    parseRoleV2,
    roleV2,
    [
      ['"V"', '"V0"'],
      ['"8"', 'null'],
      ['255', '"red"'],
      ['"display":true', '"display":1'],
      ['"rank":"V"', '"rank":"V","deleted":"yes"'],
      // A deletion must be valid too.
      ['255', '"red","deleted":true'],
    ],
  ],
  [
    'parseOverwrite',
    parseOverwrite,
    overwrite,
    [
      [',"deny":"0"', ''],
      ['"role"', '"everyone"'],
      ['"role"', '"guest"'],
      [`"id":"${B}"`, `"id":"${B}","id":"${B}"`],
    ],
  ],
  [
    'parseTenure',
    parseTenure,
    tenure,
    [
      [`["${B}"]`, `"${B}"`],
      [']}]', ']},{"rank":"W","permissions":"8","heads":7}]'],
      ['"rank":"V"', '"rank":"V","rank":"V"'],
      ['"8"', '0.5'],
    ],
  ],
] as const)('%s rejects invalid content', (_, parse, valid, changes) => {
  expect(parse(valid)).toBeDefined();
  for (const [from, to] of changes) {
    expect(valid).toContain(from);
    expect(parse(valid.replace(from, to)), `${from} -> ${to}`).toBeUndefined();
  }
});

test('parseRoleV1 reads all fields, and serializeRoleV1 keeps unknown ones', () => {
  const text = `{"later":{"position":1.5},${roleV1.slice(1, -1)},"color":7,"display":true,"mentionable":true}`;
  const role: Role = {
    roleId: A,
    name: 'Crew',
    position: 3,
    permissions: 2n ** 64n - 1n,
    scope: { kind: 'server' },
    color: 7,
    display: true,
    extra: { later: { position: 1.5 }, mentionable: true },
  };
  expect(parseRoleV1(text)).toEqual(role);
  expect(parseRoleV1(serializeRoleV1(role))).toEqual(role);
  expect(Object.keys(JSON.parse(serializeRoleV1(role)) as object)).toEqual([
    'later',
    'mentionable',
    'role_id',
    'name',
    'position',
    'permissions',
    'scope',
    'color',
    'display',
  ]);
});

test('parseRoleV2 reads live and deleted roles, and truncates a name between characters', () => {
  const name = `${'x'.repeat(62)}é!`;
  const extra = { icon: '🦭', allow: 3 };
  const text = JSON.stringify({
    ...(JSON.parse(roleV2) as object),
    role_id: A.toUpperCase(),
    name: `${name}…`,
    ...extra,
  });
  const live = parseRoleV2(text);
  const role = { roleId: A, name: `${'x'.repeat(62)}é`, rank: 'V', permissions: 8n, color: 255, display: true, extra };
  expect(live).toMatchObject({ kind: 'live', role });
  expect(parseRoleV2(serializeRoleV2({ ...role, display: true }))).toEqual(live);
  expect(parseRoleV2(serializeRoleDeletion(A))).toEqual({ kind: 'deleted', roleId: A });
  expect(() => serializeRoleV2({ ...role, display: true, rank: 'V0' })).toThrow('a Role needs a rank key');
});

test.each<[string, string, EveryonePermissions | undefined]>([
  ['reads permissions alone', '{"permissions":"24576"}', { permissions: 24576n }],
  ['accepts null as the legacy list', '{"permissions":1,"legacy":null}', { permissions: 1n }],
  [
    'drops duplicates and invalid ids from the legacy list',
    `{"permissions":1,"legacy":["${B}","x","${A.toUpperCase()}","${A}"]}`,
    { permissions: 1n, legacy: [A, B] },
  ],
  ['rejects a legacy list with a number', '{"permissions":1,"legacy":[1]}', undefined],
  ['rejects a role', `{"permissions":"1","role_id":"${A}"}`, undefined],
  ['rejects content without permissions', '{}', undefined],
])('parseEveryone %s', (_, text, everyone) => {
  expect(parseEveryone(text)).toEqual(everyone);
  const again = everyone && parseEveryone(serializeEveryone(everyone.permissions, everyone.legacy));
  expect(again).toEqual(everyone);
});

test.each([
  ['at most 64 roles', { role_ids: Array(70).fill(A) }, { roleIds: Array(64).fill(A) }],
  ['no roles', {}, { roleIds: [] }],
  ['a control wrap', { control_wrap: 'x'.repeat(1024) }, { roleIds: [], controlWrap: 'x'.repeat(1024) }],
  ['a grant without its control wrap if that is too long', { control_wrap: 'x'.repeat(1025) }, { roleIds: [] }],
])('parseGrant keeps %s', (_, content, grant) => {
  const parsed = parseGrant(JSON.stringify({ member: B.toUpperCase(), ...content }));
  expect(parsed).toEqual({ member: B, ...grant });
  expect(parsed && parseGrant(serializeGrant(parsed))).toEqual(parsed);
});

test('parseGrant rejects fields of a wrong type', () => {
  for (const content of [{ role_ids: null }, { role_ids: [1] }, { control_wrap: 1 }, { member: 'b' }]) {
    expect(parseGrant(JSON.stringify({ member: B, ...content }))).toBeUndefined();
  }
});

test('parseOverwrite keeps only permissions that apply to channels', () => {
  const { MANAGE_ROLES, SEND_MESSAGES, VIEW_CHANNEL } = PERMISSIONS;
  const parsed = parseOverwrite(overwrite.replace('8193', String(MANAGE_ROLES | VIEW_CHANNEL | SEND_MESSAGES)));
  expect(parsed).toEqual({ scope: A, target: { kind: 'role', id: B }, allow: VIEW_CHANNEL | SEND_MESSAGES, deny: 0n });
  expect(parsed && parseOverwrite(serializeOverwrite(parsed))).toEqual(parsed);
});

test('parseTenure drops invalid rank keys and hashes, and keeps at most 16 entries', () => {
  const good = { rank: 'V', permissions: 8n, heads: [B] };
  expect(parseTenure(tenure.replace(`"${B}"`, `"${B.toUpperCase()}","x"`))).toEqual({ member: A, sealed: [good] });
  const ranks = [{ ...good, rank: '10' }, ...Array.from({ length: 17 }, () => good)];
  expect(parseTenure(serializeTenure(A, ranks))).toEqual({ member: A, sealed: Array(16).fill(good) });
});

test.each<[string, ChannelSync]>([
  ['a category', { channel: A, category: B }],
  ['no category', { channel: A }],
])('parseChannelSync reads a channel with %s', (_, sync) => {
  expect(parseChannelSync(serializeChannelSync(sync.channel, sync.category))).toEqual(sync);
});
