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
  ['a message', inChannel, {}, { ...NOTIFY, roomKey: ROOM, readKey: ROOM, marksIcon: false, rings: true }],
  ['an own message', { ...inChannel, author: ME }, {}, SILENT],
  ['somebody who is muted', inChannel, { mutedPubkeys: new Set([ANA]) }, SILENT],
  ['a muted word', { ...inChannel, mention: true }, { isMutedText: (text) => text.includes('hello') }, SILENT],
  ['somebody whom the operator has blocked', inChannel, { isBlocked: (pubkey) => pubkey === ANA }, SILENT],
  ['a group with somebody else who is muted', inCrew, { mutedPubkeys: new Set([ANA]) }, NOTIFY],

  ['a message of the second in which it all began', { ...inChannel, createdAt: START_SECS }, {}, SILENT],
  ['a clock 5 s ahead', inChannel, { nowMs: SENT_SECS * 1000 - 5_000 }, NOTIFY],
  ['a clock 5.5 s ahead', inChannel, { nowMs: SENT_SECS * 1000 - 5_500 }, { type: 'later', delayMs: 501 }],
  ['a clock far ahead', inChannel, { nowMs: SENT_SECS * 1000 - 3_600_001 }, SILENT],

  ['a muted channel', { ...inChannel, mention: true }, { tavrineChannelLevel: () => 'nothing' }, SILENT],
  ['small talk where only mentions count', inChannel, onlyMentions, SILENT],
  ['a mention there', { ...inChannel, mention: true }, onlyMentions, { ...NOTIFY, marksIcon: true }],
  ['a call to everyone there', { ...inChannel, everyone: true }, onlyMentions, { ...NOTIFY, marksIcon: true }],
  ['a reaction there', { ...inChannel, mention: true, reaction: true }, onlyMentions, { ...NOTIFY, marksIcon: false }],
  [
    'a reaction that nobody wants to hear of',
    { ...inChannel, mention: true, reaction: true },
    { prefs: { ...DEFAULT_PUSH_PREFS, reactions: false } },
    SILENT,
  ],
  [
    'a reply that nobody wants to hear of',
    { ...inChannel, mention: true, reply: true },
    { ...onlyMentions, prefs: { ...DEFAULT_PUSH_PREFS, replies: false } },
    SILENT,
  ],

  ['a mention where only answers count', { ...inChannel, mention: true }, onlyAnswers, SILENT],
  ['a reply there', { ...inChannel, mention: true, reply: true }, onlyAnswers, NOTIFY],
  ['a reply to somebody else there', { ...inChannel, reply: true }, onlyAnswers, SILENT],
  ['a reaction there to an own message', { ...inChannel, mention: true, reaction: true }, onlyAnswers, NOTIFY],

  ['what was read elsewhere', inChannel, { getLastRead: () => SENT_SECS }, SILENT],
  ['the room on screen', inChannel, { isRoomActive: (key) => key === ROOM }, SILENT],
  [
    'what was there before the account joined',
    inChannel,
    { joinedAtMs: new Map([[COMMUNITY, SENT_SECS * 1000 + 1000]]) },
    SILENT,
  ],
  ['no way to the message', { ...inChannel, path: '' }, {}, SILENT],
  ['what has notified already', inChannel, past({ eventIds: new Set(['message']) }), SILENT],
  ['an older one without an id', { ...inChannel, eventId: '' }, past({ lastSecs: SENT_SECS }), SILENT],

  ['the fifth within two minutes', inChannel, soundsAt(1, 2, 3, 119_999), { ...NOTIFY, rings: true }],
  ['the sixth', inChannel, soundsAt(1, 2, 3, 4, 119_999), { ...NOTIFY, rings: false }],
  ['the sixth later on', inChannel, soundsAt(1, 2, 3, 4, 120_000), { ...NOTIFY, rings: true }],

  ['a private message', inPrivate, {}, { ...NOTIFY, isRequest: false, marksIcon: true }],
  ['private messages that are off', inPrivate, { dmLevel: () => 'nothing' }, SILENT],
  ['a stranger', inPrivate, { isKnownConversation: () => false }, { ...NOTIFY, isRequest: true, isStranger: true }],
  [
    'a stranger after five others',
    inPrivate,
    {
      isKnownConversation: () => false,
      pastOf: (key) => (key === REQUESTS_TAG ? soundsAt(1, 2, 3, 4, 5).pastOf?.(key) : undefined),
    },
    { ...NOTIFY, isRequest: true, rings: false },
  ],
  [
    'a stranger whom nobody wants to hear',
    inPrivate,
    { isKnownConversation: () => false, prefs: { ...DEFAULT_PUSH_PREFS, dmRequests: 'off' } },
    { ...SILENT, isStranger: true },
  ],
  [
    'a stranger who is welcome',
    inPrivate,
    { isKnownConversation: () => false, prefs: { ...DEFAULT_PUSH_PREFS, dmRequests: 'full' } },
    { ...NOTIFY, isRequest: false },
  ],

  [
    'a group on a relay',
    { ...inGroup, relayUrl: 'wss://RELAY.example' },
    {},
    { ...NOTIFY, roomKey: `h:${RELAY}|cats`, readKey: `${RELAY}::cats` },
  ],
  [
    'an answer in the thread on screen',
    { ...inGroup, relayUrl: RELAY, threadRoot: 'root' },
    { isRoomActive: (key) => key === `h:${RELAY}|cats:t:root` },
    SILENT,
  ],
  ['a group on an unknown relay', inGroup, {}, SILENT],
])('%s', (_, candidate, around, verdict) => {
  expect(judgeCandidate(candidate, { ...quiet, ...around })).toMatchObject<Partial<Verdict>>(verdict);
});
