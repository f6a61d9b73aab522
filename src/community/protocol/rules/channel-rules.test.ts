import { expect, test } from 'vitest';
import type { ChannelId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { GuestbookEntry, GuestbookHistory } from '../guestbook/types.ts';
import { DEFAULT_EVERYONE_PERMISSIONS, PERMISSIONS as P } from '../roster/permissions.ts';
import type { ControlState, PermissionOverwrite, Roster, WriterLog } from '../types.ts';
import { writerTags } from '../writers/writer-tags.ts';
import { canManageMessagesOf, channelWriterAllowlist, channelWriters } from './channel-members.ts';
import { channelMutedMembers } from './muted-members.ts';
import { channelRulesFor, isMessageSuppressed, type JudgedMessage, type Timeouts } from './channel-rules.ts';
import { controlStateWith } from './control-state.fixture.ts';

const id = (char: string) => char.repeat(64) as Pubkey;
const [owner, boss, writer, guest] = [id('0'), id('1'), id('2'), id('3')];
const channel = id('c') as string as ChannelId;
const community = new Uint8Array(32).fill(7);
const MINUTE = 60_000;

const denySending = (target: PermissionOverwrite['target']): PermissionOverwrite => ({
  scope: channel,
  target,
  allow: 0n,
  deny: P.SEND_MESSAGES,
});
const roster: Roster = {
  everyone: DEFAULT_EVERYONE_PERMISSIONS,
  roles: [
    {
      roleId: id('a'),
      name: 'Boss',
      position: 1,
      permissions: P.MANAGE_CHANNELS | P.MANAGE_MESSAGES,
      scope: { kind: 'server' },
      color: 0,
    },
    { roleId: id('b'), name: 'Writer', position: 2, permissions: 0n, scope: { kind: 'server' }, color: 0 },
  ],
  grants: [
    { member: boss, roleIds: [id('a')] },
    { member: writer, roleIds: [id('b')] },
  ],
};
const open = controlStateWith({ ownerHex: owner, roster });
const silenced = controlStateWith({
  ownerHex: owner,
  roster: { ...roster, overwrites: [denySending({ kind: 'member', id: guest })] },
});

const said = (author: Pubkey, ms: number, more: Partial<JudgedMessage> = {}): JudgedMessage => ({
  author,
  ms,
  kind: 9,
  tags: [],
  ...more,
});
/** From minute 10 to minute 20. */
const timeouts: Timeouts = new Map([[guest, { fromSecs: 600, until: 1200 }]]);

test.each<[string, ControlState, JudgedMessage, number, number | undefined, boolean]>([
  ['is true during the author’s time-out', open, said(guest, 15 * MINUTE), 16, undefined, true],
  ['is false once the time-out has ended', open, said(guest, 15 * MINUTE), 20, undefined, false],
  ['is false for a message from before the time-out', open, said(guest, 9 * MINUTE), 16, undefined, false],
  [
    'is true for an earlier message that was edited during the time-out',
    open,
    said(guest, 9 * MINUTE, { editedMs: 15 * MINUTE }),
    16,
    undefined,
    true,
  ],
  ['is true if the author lacks the permission to send', silenced, said(guest, 5), 1, undefined, true],
  ['is false for a message from when everyone had the permission', silenced, said(guest, 5), 1, 6, false],
  ['is false if the author has the permission to send', silenced, said(writer, 5), 1, undefined, false],
])('isMessageSuppressed %s', (_, state, message, nowMinute, sinceMs, collapsed) => {
  const rules = channelRulesFor(state, channel, community, timeouts, undefined, nowMinute * MINUTE, sinceMs);
  expect(isMessageSuppressed(rules, message, owner)).toBe(collapsed);
  expect(isMessageSuppressed(rules, message, message.author)).toBe(false);
});

test('channelRulesFor returns no rules without time-outs, ranked roles or a control state', () => {
  const legacy = controlStateWith({ ownerHex: owner });
  expect(channelRulesFor(legacy, channel, community, new Map(), undefined, 0)).toEqual({});
  expect(channelRulesFor(undefined, channel, community, timeouts, undefined, 0)).toEqual({});
});

/** Open until minute 20, then restricted to writers: epoch 1 until minute 60, epoch 2 after that. */
const log: WriterLog = {
  channel,
  retired: [],
  extra: {},
  entries: [20, 60].map((minute, index) => ({
    at: minute * MINUTE,
    spell: { kind: 'writer', epoch: index + 1, pk: id('9'), root: 0, by: owner },
    extra: {},
  })),
};
const restricted = controlStateWith({
  ownerHex: owner,
  writers: new Map([[channel, log]]),
  roster: {
    ...roster,
    overwrites: [
      denySending({ kind: 'everyone' }),
      { scope: channel, target: { kind: 'role', id: id('b') }, allow: P.SEND_MESSAGES, deny: 0n },
    ],
  },
});
const inMinute = (minute: number, author: Pubkey, epoch?: number, kind = 9) =>
  said(author, minute * MINUTE, { kind, tags: epoch === undefined ? [] : writerTags(epoch) });
const historyOf = (...entries: [Pubkey, GuestbookEntry['state'], minute: number][]): GuestbookHistory => {
  const history = new Map<Pubkey, GuestbookEntry[]>([boss, writer, guest].map((member) => [member, []]));
  for (const [pubkey, state, minute] of entries) {
    history
      .get(pubkey)
      ?.push({ pubkey, state, ms: minute * MINUTE, rumorId: id('e') as string as EventId, fromSnapshot: false });
  }
  return history;
};
const allJoined = historyOf([boss, 'join', 0], [writer, 'join', 0], [guest, 'join', 0]);
const writerKicked = historyOf([writer, 'join', 0], [writer, 'kick', 30], [writer, 'join', 70]);

test.each<[string, JudgedMessage, GuestbookHistory | undefined, boolean]>([
  ['shows a message from before the restriction', inMinute(10, guest), allJoined, true],
  ['hides a later message by a reader', inMinute(25, guest), allJoined, false],
  ['shows a reader’s reaction', inMinute(40, guest, undefined, 7), allJoined, true],
  ['shows a writer’s message with the key', inMinute(40, writer, 1), allJoined, true],
  ['shows a writer’s message without the key 9 minutes after the change', inMinute(29, writer), allJoined, true],
  ['hides a writer’s message without the key 11 minutes after the change', inMinute(31, writer), allJoined, false],
  ['shows a writer’s message with the old key 9 minutes after the change', inMinute(69, writer, 1), allJoined, true],
  ['hides a writer’s message with the old key 11 minutes after the change', inMinute(71, writer, 1), allJoined, false],
  ['hides a message by a writer who had been kicked', inMinute(40, writer, 1), writerKicked, false],
  ['hides a message by a writer who rejoined after a kick', inMinute(75, writer, 2), writerKicked, false],
  ['shows a manager’s message without the key', inMinute(40, boss), allJoined, true],
  ['hides a message by a manager who is not a member', inMinute(40, boss), historyOf(), false],
  [
    'hides a message by a manager who left later',
    inMinute(40, boss),
    historyOf([boss, 'join', 0], [boss, 'leave', 50]),
    false,
  ],
  ['shows a manager’s message before the guestbook is loaded', inMinute(40, boss), undefined, true],
  ['shows the owner’s message without the key', inMinute(40, owner), historyOf(), true],
])('a restricted channel %s', (_, message, history, stands) => {
  const rules = channelRulesFor(restricted, channel, community, new Map(), history, 0);
  expect(isMessageSuppressed(rules, message, message.author)).toBe(!stands);
});

test('messages by banned members are held back, except by the owner', () => {
  const rules = channelRulesFor(
    { ...restricted, banned: new Set([writer, owner]) },
    channel,
    community,
    new Map(),
    allJoined,
    0,
  );
  expect([rules.hold?.(inMinute(10, writer)), rules.hold?.(inMinute(10, owner))]).toEqual([true, false]);
});

test('channelMutedMembers, channelWriterAllowlist and channelWriters list who may write', () => {
  expect([channelMutedMembers(silenced, channel), channelMutedMembers(restricted, channel)]).toEqual([[guest], []]);
  expect([channelWriterAllowlist(restricted, channel), channelWriterAllowlist(open, channel)]).toEqual([
    [owner, boss],
    undefined,
  ]);
  expect([channelWriters(restricted, channel), channelWriters(open, channel)]).toEqual([
    [owner, boss, writer],
    undefined,
  ]);
  const withoutBoss = { ...restricted, banned: new Set([boss]) };
  expect(channelWriters(withoutBoss, channel)).toEqual([owner, writer]);
});

test.each([
  ['allows a higher-ranked member with the permission', boss, guest, true],
  ['forbids a member without the permission', writer, guest, false],
  ['forbids a manager for messages of the owner', boss, owner, false],
  ['allows the owner', owner, boss, true],
])('canManageMessagesOf %s', (_, actor, target, may) => {
  expect(canManageMessagesOf(open, actor, target, channel)).toBe(may);
  expect(canManageMessagesOf(open, actor, target)).toBe(may);
});

test('a channel overwrite can deny a manager the permission to hide messages', () => {
  const overwrites = [{ ...denySending({ kind: 'member', id: boss }), deny: P.MANAGE_MESSAGES }];
  const state = controlStateWith({ ownerHex: owner, roster: { ...roster, overwrites } });
  expect([canManageMessagesOf(state, boss, guest, channel), canManageMessagesOf(state, boss, guest)]).toEqual([
    false,
    true,
  ]);
});
