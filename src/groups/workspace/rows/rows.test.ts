import { expect, test } from 'vitest';
import { translate } from '#src/i18n/translate.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { diffLinesOf, diffToneOf } from './diff-lines.ts';
import { foldHuddles } from './huddles.ts';
import { describeSystemEvent, shorten } from './system-event.ts';
import { workflowNameOf } from './workflow.ts';

const [SERVER, ANA, BEN] = ['a', 'b', 'c'].map((digit) => digit.repeat(64)) as [string, string, string];

const eventOf = (kind: number, content: unknown, fields: Partial<TimelineMessage> = {}): TimelineMessage => ({
  id: 'd'.repeat(64),
  pubkey: SERVER,
  created_at: 1,
  kind,
  tags: [],
  content: typeof content === 'string' ? content : JSON.stringify(content),
  ...fields,
});

test.each([
  [
    'an expiry after a day',
    { type: 'ttl_changed', actor: ANA, ttl_seconds: 86_400 },
    SERVER,
    `${ANA} set messages to expire after 1d`,
  ],
  [
    'an expiry after 90 minutes',
    { type: 'ttl_changed', actor: ANA, ttl_seconds: 5_400 },
    SERVER,
    `${ANA} set messages to expire after 90m`,
  ],
  ['a disabled expiry', { type: 'ttl_changed', actor: ANA, ttl_seconds: 0 }, SERVER, `${ANA} disabled message expiry`],
  [
    'the target of an event instead of its actor',
    { type: 'member_left', actor: ANA, target: BEN },
    SERVER,
    `${BEN} left the channel`,
  ],
  ['an unknown type', { type: 'channel_repainted_red' }, SERVER, 'channel repainted red'],
  ['content that is not JSON', 'hello', SERVER, 'System event'],
  ['an event signed by a member about another member', { type: 'message_deleted', actor: BEN }, ANA, 'System event'],
  ['an event signed by a member about the channel', { type: 'channel_auto_archived' }, ANA, 'System event'],
  [
    'an event signed by a member about themselves',
    { type: 'member_joined', actor: ANA },
    ANA,
    `${ANA} joined the channel`,
  ],
])('describeSystemEvent describes %s', (_, content, pubkey, expected) => {
  const { person = '', text, values } = describeSystemEvent(eventOf(40099, content, { pubkey }), SERVER);
  expect(typeof text === 'string' ? text : translate(text, { ...values, name: person })).toBe(expected);
});

test('foldHuddles lists the users who joined and have not left, and marks ended huddles', () => {
  const happened = (kind: number, room: string, person?: string) =>
    eventOf(kind, { ephemeral_channel_id: room }, { tags: person ? [['p', person]] : [] });
  const events = [
    happened(48101, 'one', ANA),
    happened(48101, 'one', BEN),
    happened(48102, 'one', ANA),
    happened(48103, 'two'),
    eventOf(48101, 'no room', { tags: [['p', ANA]] }),
  ];
  expect([...foldHuddles(events)]).toEqual([
    ['one', { participants: new Set([BEN]), isEnded: false }],
    ['two', { participants: new Set(), isEnded: true }],
  ]);
});

test.each([
  ['the name in its source', 'steps:\n  name: inner\nname: "Nightly build" \n', 'Nightly build'],
  ['its identifier', 'steps: []', 'nightly'],
])('workflowNameOf returns %s', (_, source, name) =>
  expect(workflowNameOf(eventOf(30620, source, { tags: [['d', 'nightly']] }))).toBe(name),
);

test('diffLinesOf returns the lines of a diff, and file headers do not count as changes', () => {
  const lines = diffLinesOf('diff a b\n--- a\n+++ b\n@@ -1 +1 @@\n-old\n+new\n same\n');
  expect(lines.map(diffToneOf)).toEqual(['hunk', undefined, undefined, 'hunk', 'removed', 'added', undefined]);
});

test.each([
  [160, 160],
  [200, 160],
])('shorten cuts a text of %i characters to %i', (given, shown) =>
  expect(shorten('x'.repeat(given), 160)).toHaveLength(shown),
);
