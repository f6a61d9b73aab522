import { expect, test } from 'vitest';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { membersOnOtherBrokers, voiceTransportBadges } from './other-calls.ts';
import {
  applyVoicePresence,
  buildVoiceRoster,
  claimedAuthor,
  holdVoiceEntries,
  isNewVoiceJoin,
  isScreenShareIdentity,
  parseVoicePresence,
  parseVoiceReaction,
  pruneVoiceEntries,
  type VoicePresenceMap,
  voicePresenceTags,
  type VoiceRoster,
} from './presence.ts';

const NOW_MS = 1_000_000_000;
const [ana, ben, cleo] = ['a', 'b', 'c'].map((char) => char.repeat(64)) as [Pubkey, Pubkey, Pubkey];
const ENDPOINT = ['endpoint', 'E'.repeat(64)];
const IROH = [['transport', 'iroh'], ENDPOINT];
const SERVER = [['identity', 'one']];

const signal = (tags: string[][], content = 'joined', ms = NOW_MS, author = ana) => ({
  rumorId: `${author}${ms}` as EventId,
  author,
  kind: 23_313,
  content,
  tags,
  ms,
  createdAt: Math.floor(ms / 1000),
});

/**
 * One signal: when it was sent, its tags, its content, when it was received, and its author. Times are in seconds from
 * now.
 */
type Step = readonly [sentSecs: number, tags: string[][], content?: string, heardSecs?: number, author?: Pubkey];

function foldSteps(steps: readonly Step[], map: VoicePresenceMap = new Map()): VoicePresenceMap {
  for (const [sent, tags, content, heard = sent, author] of steps) {
    const presence = parseVoicePresence(signal(tags, content, NOW_MS + sent * 1000, author));
    if (presence) applyVoicePresence(map, presence, NOW_MS + heard * 1000);
  }
  return map;
}

const rosterAt = (secs: number, steps: readonly Step[]): VoiceRoster =>
  buildVoiceRoster(foldSteps(steps).values(), NOW_MS + secs * 1000);

/** "one+iroh": on the server as "one", and also on the transport "iroh". */
const summaryOf = ({ otherTransport, present }: VoiceRoster) => [
  ...present.map(({ alsoOn, identity }) => (alsoOn ? `${identity}+${alsoOn}` : identity)),
  ...otherTransport.map(({ transport }) => `+${transport}`),
];

test('parseVoicePresence reads the tags that voicePresenceTags writes', () => {
  const tags = voicePresenceTags('joined', 'one', 'https://voice.example', {
    hand: true,
    recording: false,
    noRecord: true,
    muted: true,
    screen: true,
    camera: false,
    additionalIdentities: ['two', 'one', 'two'],
  });
  expect(tags).toEqual([
    ['identity', 'one'],
    ['identity', 'two', 'screen-share'],
    ['broker', 'https://voice.example'],
    ['hand', '1'],
    ['norecord', '1'],
    ['muted'],
    ['video', 'screen'],
  ]);
  expect(parseVoicePresence(signal(tags))).toMatchObject({
    identity: 'one',
    identities: ['one', 'two'],
    screenShareIdentities: ['two'],
    broker: 'https://voice.example',
    hand: true,
    recording: false,
    noRecord: true,
    muted: true,
    screen: true,
    camera: false,
  });
});

test.each<[string, string[][], readonly string[] | undefined]>([
  ['no identity', [['broker', 'https://voice.example']], undefined],
  ['an identity that is too long', [['identity', 'x'.repeat(129)]], undefined],
  [
    'more than four identities',
    'abcda'
      .split('')
      .concat('e')
      .map((each) => ['identity', each]),
    ['a', 'b', 'c', 'd'],
  ],
  ['another transport only', IROH, []],
  ['an invalid endpoint', [...SERVER, ['transport', 'iroh'], ['endpoint', 'e'.repeat(63)]], undefined],
  ['two transports', [...SERVER, ['transport', 'a'], ['transport', 'b']], undefined],
  ['a transport without a name', [...SERVER, ['transport']], undefined],
])('parseVoicePresence reads the identities of a presence with %s', (_, tags, identities) => {
  expect(parseVoicePresence(signal(tags))?.identities).toEqual(identities);
});

test.each<[string, number, readonly Step[], readonly string[]]>([
  ['a member who has joined is present', 0, [[0, SERVER]], ['one']],
  ['a member without a signal for 90 s is removed', 90, [[0, SERVER]], []],
  [
    'a member who has left is removed',
    2,
    [
      [0, SERVER],
      [1, [], 'left'],
    ],
    [],
  ],
  [
    'an older signal does not restore a member who has left',
    3,
    [
      [0, SERVER],
      [2, [], 'left'],
      [1, SERVER, 'joined', 3],
    ],
    [],
  ],
  ['a signal from the future is ignored', 0, [[61, SERVER, 'joined', 0]], []],
  ['an outdated signal is ignored', 0, [[-301, SERVER, 'joined', 0]], []],
  ['one signal can announce the server and another transport', 0, [[0, [...SERVER, ...IROH]]], ['one+iroh']],
  [
    'two signals can announce the server and another transport',
    1,
    [
      [0, IROH],
      [1, SERVER],
    ],
    ['one+iroh'],
  ],
  [
    'a late signal of the other transport is added',
    2,
    [
      [0, SERVER],
      [2, SERVER],
      [1, IROH, 'joined', 2],
    ],
    ['one+iroh'],
  ],
  [
    'a late signal from before the server session is ignored',
    2,
    [
      [1, SERVER],
      [0, IROH, 'joined', 2],
    ],
    ['one'],
  ],
  [
    'leaving the other transport keeps the server connection',
    2,
    [
      [0, [...SERVER, ...IROH]],
      [1, [['transport', 'iroh']], 'left'],
    ],
    ['one'],
  ],
  [
    'leaving the server keeps the other transport',
    2,
    [
      [0, [...SERVER, ...IROH]],
      [1, SERVER, 'left'],
    ],
    ['+iroh'],
  ],
  [
    'leaving an unknown connection changes nothing',
    2,
    [
      [0, SERVER],
      [1, [['identity', 'two']], 'left'],
    ],
    ['one'],
  ],
  [
    'an older signal does not restore a transport that was left',
    4,
    [
      [0, [...SERVER, ...IROH]],
      [3, [['transport', 'iroh']], 'left'],
      [2, IROH, 'joined', 4],
    ],
    ['one'],
  ],
  [
    'a transport without a signal for 90 s is removed',
    95,
    [
      [0, IROH],
      [10, SERVER],
    ],
    ['one'],
  ],
])('voice roster: %s', (_, secs, steps, there) => {
  expect(summaryOf(rosterAt(secs, steps))).toEqual(there);
});

test('pruneVoiceEntries keeps a member who has left until older signals have expired', () => {
  const map = foldSteps([
    [0, SERVER],
    [1, [], 'left'],
  ]);
  pruneVoiceEntries(map, NOW_MS + 300_000);
  expect(map.size).toBe(1);
  pruneVoiceEntries(map, NOW_MS + 302_000);
  expect(map.size).toBe(0);
});

test.each<[string, readonly Step[], string[][], boolean]>([
  ['true for the first signal', [], SERVER, true],
  ['false for a repeated signal', [[0, SERVER]], SERVER, false],
  ['true for another connection', [[0, SERVER]], [['identity', 'two']], true],
  ['true for a signal after 90 s of silence', [[-90, SERVER]], SERVER, true],
  ['false for another transport in addition to the server', [[0, SERVER]], IROH, false],
])('isNewVoiceJoin returns %s', (_, before, tags, isNew) => {
  const presence = parseVoicePresence(signal(tags))!;
  expect(isNewVoiceJoin(foldSteps(before).get(ana), presence, NOW_MS)).toBe(isNew);
});

test('holdVoiceEntries keeps the present members while no relay is connected', () => {
  const map = foldSteps([
    [0, SERVER],
    [0, IROH],
    [-60, SERVER, 'joined', -60, ben],
  ]);
  holdVoiceEntries(map, NOW_MS + 80_000);
  expect(summaryOf(buildVoiceRoster(map.values(), NOW_MS + 160_000))).toEqual(['one+iroh']);
});

test('claimedAuthor returns a member only if no other member claims the same identity', () => {
  const roster = rosterAt(3, [
    [
      0,
      [
        ['identity', 'one'],
        ['identity', 'screen', 'screen-share'],
      ],
    ],
    [
      1,
      [
        ['identity', 'two'],
        ['identity', 'both'],
      ],
      'joined',
      1,
      ben,
    ],
    [2, [['identity', 'both']], 'joined', 2, cleo],
  ]);
  expect(['one', 'screen', 'two', 'both', 'nobody'].map((identity) => claimedAuthor(roster, identity))).toEqual([
    ana,
    ana,
    ben,
    undefined,
    undefined,
  ]);
  expect(['one', 'screen'].map((identity) => isScreenShareIdentity(roster, identity))).toEqual([false, true]);
});

test('voiceTransportBadges and membersOnOtherBrokers find members on other transports and brokers', () => {
  const dora = 'd'.repeat(64) as Pubkey;
  const roster = rosterAt(4, [
    [0, [...SERVER, ['broker', 'https://A.example/x']]],
    [
      1,
      [
        ['identity', 'two'],
        ['bridge', 'iroh'],
        ['broker', 'https://b.example'],
      ],
      'joined',
      1,
      ben,
    ],
    [2, IROH, 'joined', 2, ben],
    [3, IROH, 'joined', 3, cleo],
    [4, [['transport', 'tube']], 'joined', 4, dora],
  ]);
  expect([...voiceTransportBadges(roster)]).toEqual([
    [cleo, 'bridged'],
    [dora, 'other'],
    [ben, 'bridge'],
  ]);
  expect(membersOnOtherBrokers(roster, 'https://a.example/').map(({ author }) => author)).toEqual([ben]);
  expect(membersOnOtherBrokers(roster, 'no address')).toEqual([]);
});

test.each([
  ['👋', 'n', '👋'],
  ['', 'n', undefined],
  ['👋', '', undefined],
  ['👋'.repeat(17), 'n', undefined],
])('parseVoiceReaction reads the emoji %j with the nonce %j', (emoji, nonce, read) => {
  expect(parseVoiceReaction(signal([...SERVER, ['react', emoji, nonce]]))?.emoji).toBe(read);
});
