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

test('what a member announces is read as it was meant', () => {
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
  ['an endless identity', [['identity', 'x'.repeat(129)]], undefined],
  [
    'five identities',
    'abcda'
      .split('')
      .concat('e')
      .map((each) => ['identity', each]),
    ['a', 'b', 'c', 'd'],
  ],
  ['another transport', IROH, []],
  ['an endpoint that is none', [...SERVER, ['transport', 'iroh'], ['endpoint', 'e'.repeat(63)]], undefined],
  ['two transports', [...SERVER, ['transport', 'a'], ['transport', 'b']], undefined],
  ['a transport without a name', [...SERVER, ['transport']], undefined],
])('a presence with %s', (_, tags, identities) => {
  expect(parseVoicePresence(signal(tags))?.identities).toEqual(identities);
});

test.each<[string, number, readonly Step[], readonly string[]]>([
  ['who has come is there', 0, [[0, SERVER]], ['one']],
  ['who says nothing more is gone after 90 s', 90, [[0, SERVER]], []],
  [
    'who leaves is gone',
    2,
    [
      [0, SERVER],
      [1, [], 'left'],
    ],
    [],
  ],
  [
    'an old signal brings nobody back',
    3,
    [
      [0, SERVER],
      [2, [], 'left'],
      [1, SERVER, 'joined', 3],
    ],
    [],
  ],
  ['a signal from the future', 0, [[61, SERVER, 'joined', 0]], []],
  ['a signal from long ago', 0, [[-301, SERVER, 'joined', 0]], []],
  ['both ways in one signal', 0, [[0, [...SERVER, ...IROH]]], ['one+iroh']],
  [
    'both ways, one after the other',
    1,
    [
      [0, IROH],
      [1, SERVER],
    ],
    ['one+iroh'],
  ],
  [
    'the older half comes late',
    2,
    [
      [0, SERVER],
      [2, SERVER],
      [1, IROH, 'joined', 2],
    ],
    ['one+iroh'],
  ],
  [
    'a half from before the session',
    2,
    [
      [1, SERVER],
      [0, IROH, 'joined', 2],
    ],
    ['one'],
  ],
  [
    'one half leaves',
    2,
    [
      [0, [...SERVER, ...IROH]],
      [1, [['transport', 'iroh']], 'left'],
    ],
    ['one'],
  ],
  [
    'the other half leaves',
    2,
    [
      [0, [...SERVER, ...IROH]],
      [1, SERVER, 'left'],
    ],
    ['+iroh'],
  ],
  [
    'a half leaves that is not there',
    2,
    [
      [0, SERVER],
      [1, [['identity', 'two']], 'left'],
    ],
    ['one'],
  ],
  [
    'a half that has left is not brought back by an older signal',
    4,
    [
      [0, [...SERVER, ...IROH]],
      [3, [['transport', 'iroh']], 'left'],
      [2, IROH, 'joined', 4],
    ],
    ['one'],
  ],
  [
    'one half falls silent',
    95,
    [
      [0, IROH],
      [10, SERVER],
    ],
    ['one'],
  ],
])('%s', (_, secs, steps, there) => {
  expect(summaryOf(rosterAt(secs, steps))).toEqual(there);
});

test('whoever is gone is remembered until no older signal counts any more', () => {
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
  ['the first signal', [], SERVER, true],
  ['a repetition', [[0, SERVER]], SERVER, false],
  ['another connection', [[0, SERVER]], [['identity', 'two']], true],
  ['after 90 silent seconds', [[-90, SERVER]], SERVER, true],
  ['the other transport beside the server', [[0, SERVER]], IROH, false],
])('somebody is new: %s', (_, before, tags, isNew) => {
  const presence = parseVoicePresence(signal(tags))!;
  expect(isNewVoiceJoin(foldSteps(before).get(ana), presence, NOW_MS)).toBe(isNew);
});

test('while no relay can tell of anybody, those who were there stay', () => {
  const map = foldSteps([
    [0, SERVER],
    [0, IROH],
    [-60, SERVER, 'joined', -60, ben],
  ]);
  holdVoiceEntries(map, NOW_MS + 80_000);
  expect(summaryOf(buildVoiceRoster(map.values(), NOW_MS + 160_000))).toEqual(['one+iroh']);
});

test('only an identity that one member claims belongs to somebody', () => {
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

test('people elsewhere are told apart', () => {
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
])('the reaction %j with the nonce %j', (emoji, nonce, read) => {
  expect(parseVoiceReaction(signal([...SERVER, ['react', emoji, nonce]]))?.emoji).toBe(read);
});
