import { expect, test } from 'vitest';
import { DEFAULT_PUSH_PREFS } from '#src/core/config/app-config.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { NotifyCandidate } from '#src/core/wire/notify-candidates.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { judgeCandidate, REQUESTS_TAG, type RoomPast, type Surroundings, type Verdict } from './judge-candidate.ts';

const [ME, ANA, BEN, COMMUNITY, CHANNEL] = ['1', '2', '3', 'c', 'd'].map((digit) => digit.repeat(64)) as [
  string,
  string,
  string,
  string,
  ChannelId,
];
const START_SECS = 1_000;
const SENT_SECS = 2_000;
const RELAY = 'wss://relay.example';
const ROOM = `t2:${CHANNEL}`;

const inChannel: NotifyCandidate = {
  plane: 't2',
  author: ANA,
  createdAt: SENT_SECS,
  mention: false,
  kind: 9,
  eventId: 'message',
  roomKey: ROOM,
  readKey: ROOM,
  path: buildRoutePath({ kind: 'tavrine', communityId: COMMUNITY, channelId: CHANNEL, messageId: 'message' }),
  content: 'hello',
  channelIdHex: CHANNEL,
};
const inPrivate: NotifyCandidate = {
  ...inChannel,
  plane: 'dm',
  mention: true,
  roomKey: `dm:${ANA}`,
  readKey: `dm:${ANA}`,
  path: `/dm/${ANA}`,
  peer: ANA,
};
const inCrew: NotifyCandidate = { ...inPrivate, author: BEN, mention: false, peer: `${ANA},${BEN}` };
const inGroup: NotifyCandidate = { ...inChannel, plane: 'nip29', roomKey: '', readKey: '', path: '', groupId: 'cats' };

const quiet: Surroundings = {
  self: ME,
  startSecs: START_SECS,
  nowMs: SENT_SECS * 1000,
  prefs: DEFAULT_PUSH_PREFS,
  mutedPubkeys: new Set(),
  isBlocked: () => false,
  groupRelays: new Map(),
  joinedAtMs: new Map(),
  channelLevel: () => 'all',
  tavrineChannelLevel: () => 'all',
  dmLevel: () => 'all',
  isKnownConversation: () => true,
  getLastRead: () => 0,
  isRoomActive: () => false,
  pastOf: () => undefined,
};
const past = (part: Partial<RoomPast>): Partial<Surroundings> => ({
  pastOf: () => ({ lastSecs: 0, eventIds: new Set(), soundMs: [], ...part }),
});
const onlyMentions: Partial<Surroundings> = { tavrineChannelLevel: () => 'mentions' };
const onlyAnswers: Partial<Surroundings> = { tavrineChannelLevel: () => 'answers' };
const soundsAt = (...ageMs: number[]) => past({ soundMs: ageMs.map((ms) => SENT_SECS * 1000 - ms) });

type Case = [what: string, candidate: NotifyCandidate, around: Partial<Surroundings>, verdict: object];
const SILENT = { type: 'silent' };
const NOTIFY = { type: 'notify' };

test.each<Case>([
  ['a message in a channel', inChannel, {}, { ...NOTIFY, roomKey: ROOM, readKey: ROOM, marksIcon: false, rings: true }],
  ['the user’s own message', { ...inChannel, author: ME }, {}, SILENT],
  ['a message by a muted user', inChannel, { mutedPubkeys: new Set([ANA]) }, SILENT],
  [
    'a message with a muted word',
    { ...inChannel, mention: true },
    { isMutedText: (text) => text.includes('hello') },
    SILENT,
  ],
  ['a message by a user whom the operator has blocked', inChannel, { isBlocked: (pubkey) => pubkey === ANA }, SILENT],
  ['a message in a group with another, muted member', inCrew, { mutedPubkeys: new Set([ANA]) }, NOTIFY],

  ['a message from the second in which the page started', { ...inChannel, createdAt: START_SECS }, {}, SILENT],
  ['a message dated 5 s ahead', inChannel, { nowMs: SENT_SECS * 1000 - 5_000 }, NOTIFY],
  ['a message dated 5.5 s ahead', inChannel, { nowMs: SENT_SECS * 1000 - 5_500 }, { type: 'later', delayMs: 501 }],
  ['a message dated more than an hour ahead', inChannel, { nowMs: SENT_SECS * 1000 - 3_600_001 }, SILENT],

  ['a mention in a muted channel', { ...inChannel, mention: true }, { tavrineChannelLevel: () => 'nothing' }, SILENT],
  ['a plain message in a channel with the level "mentions"', inChannel, onlyMentions, SILENT],
  [
    'a mention in a channel with the level "mentions"',
    { ...inChannel, mention: true },
    onlyMentions,
    { ...NOTIFY, marksIcon: true },
  ],
  [
    'a mention of everyone in a channel with the level "mentions"',
    { ...inChannel, everyone: true },
    onlyMentions,
    { ...NOTIFY, marksIcon: true },
  ],
  [
    'a reaction in a channel with the level "mentions"',
    { ...inChannel, mention: true, reaction: true },
    onlyMentions,
    { ...NOTIFY, marksIcon: false },
  ],
  [
    'a reaction while reactions are off',
    { ...inChannel, mention: true, reaction: true },
    { prefs: { ...DEFAULT_PUSH_PREFS, reactions: false } },
    SILENT,
  ],
  [
    'a reply while replies are off',
    { ...inChannel, mention: true, reply: true },
    { ...onlyMentions, prefs: { ...DEFAULT_PUSH_PREFS, replies: false } },
    SILENT,
  ],

  ['a mention in a channel with the level "answers"', { ...inChannel, mention: true }, onlyAnswers, SILENT],
  ['a reply in a channel with the level "answers"', { ...inChannel, mention: true, reply: true }, onlyAnswers, NOTIFY],
  ['a reply to another user in a channel with the level "answers"', { ...inChannel, reply: true }, onlyAnswers, SILENT],
  [
    'a reaction to the user’s message in a channel with the level "answers"',
    { ...inChannel, mention: true, reaction: true },
    onlyAnswers,
    NOTIFY,
  ],

  ['a message that was read on another device', inChannel, { getLastRead: () => SENT_SECS }, SILENT],
  ['a message in the open channel', inChannel, { isRoomActive: (key) => key === ROOM }, SILENT],
  [
    'a message sent before the user joined',
    inChannel,
    { joinedAtMs: new Map([[COMMUNITY, SENT_SECS * 1000 + 1000]]) },
    SILENT,
  ],
  ['a message without a path', { ...inChannel, path: '' }, {}, SILENT],
  ['a message that has already caused a notification', inChannel, past({ eventIds: new Set(['message']) }), SILENT],
  ['an older message without an id', { ...inChannel, eventId: '' }, past({ lastSecs: SENT_SECS }), SILENT],

  ['the fifth message within two minutes', inChannel, soundsAt(1, 2, 3, 119_999), { ...NOTIFY, rings: true }],
  ['the sixth message within two minutes', inChannel, soundsAt(1, 2, 3, 4, 119_999), { ...NOTIFY, rings: false }],
  [
    'the sixth message after more than two minutes',
    inChannel,
    soundsAt(1, 2, 3, 4, 120_000),
    { ...NOTIFY, rings: true },
  ],

  ['a direct message', inPrivate, {}, { ...NOTIFY, isRequest: false, marksIcon: true }],
  ['a direct message in a muted conversation', inPrivate, { dmLevel: () => 'nothing' }, SILENT],
  [
    'a message by a stranger',
    inPrivate,
    { isKnownConversation: () => false },
    { ...NOTIFY, isRequest: true, isStranger: true },
  ],
  [
    'a message by a stranger after five others',
    inPrivate,
    {
      isKnownConversation: () => false,
      pastOf: (key) => (key === REQUESTS_TAG ? soundsAt(1, 2, 3, 4, 5).pastOf?.(key) : undefined),
    },
    { ...NOTIFY, isRequest: true, rings: false },
  ],
  [
    'a message by a stranger while message requests are off',
    inPrivate,
    { isKnownConversation: () => false, prefs: { ...DEFAULT_PUSH_PREFS, dmRequests: 'off' } },
    { ...SILENT, isStranger: true },
  ],
  [
    'a message by a stranger while message requests are shown in full',
    inPrivate,
    { isKnownConversation: () => false, prefs: { ...DEFAULT_PUSH_PREFS, dmRequests: 'full' } },
    { ...NOTIFY, isRequest: false },
  ],

  [
    'a message in a relay group',
    { ...inGroup, relayUrl: 'wss://RELAY.example' },
    {},
    { ...NOTIFY, roomKey: `h:${RELAY}|cats`, readKey: `${RELAY}::cats` },
  ],
  [
    'a reply in the open thread',
    { ...inGroup, relayUrl: RELAY, threadRoot: 'root' },
    { isRoomActive: (key) => key === `h:${RELAY}|cats:t:root` },
    SILENT,
  ],
  ['a message in a group on an unknown relay', inGroup, {}, SILENT],
])('judgeCandidate for %s', (_, candidate, around, verdict) => {
  expect(judgeCandidate(candidate, { ...quiet, ...around })).toMatchObject<Partial<Verdict>>(verdict);
});
