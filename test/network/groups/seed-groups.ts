// The contents of the relay's six groups. Each shows something that the others don't have.
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { MediaServer } from '../media-server.ts';
import type { MemoryRelay } from '../relay.ts';
import type { Line } from '../seed-conversation.ts';
import { memberNamed, type MemberName } from '../seed-members.ts';
import { type GroupRules, NEW_GROUP, nowSecs } from './group-rules.ts';
import { drawPictureOf, type Talk, type TalkPlace, writeTalk } from './write-talk.ts';

/**
 * One group as written down here. seedGroups makes two things from it: the signed messages, by way
 * of writeTalk, and the state that the rules keep about the group, such as tags, roles and codes.
 */
interface SeedGroup extends Talk {
  readonly name: string;
  readonly about: string;
  /**
   * Each mark becomes a tag that has a name and no value, so closed turns into ['closed'].
   */
  readonly marks?: readonly string[];
  /**
   * These get no role. Somebody who is also listed as admin or moderator is still added only once,
   * with that role.
   */
  readonly members: readonly MemberName[];
  /** In addition to Alice. */
  readonly admins?: readonly MemberName[];
  readonly moderators?: readonly MemberName[];
  /**
   * Without a code the group starts with an empty set of invite codes.
   */
  readonly code?: string;
  /**
   * Adds both a picture and a wide banner, drawn from the group's name.
   */
  readonly hasPicture?: boolean;
}

const DAY = 86_400;
/**
 * Has to lie further back than the oldest message. That is the first cloud sighting, 25 days ago.
 */
const FOUNDED_SECS = 40 * DAY;

/** Needed for joining the closed group. */
export const LADDER_CODE = 'second-rung';

/**
 * In a line, at holds the days before today and the time of day. The id of a line is a local name,
 * by which replyTo or commentOn of another line refers to it. The signed event has an id of its
 * own.
 */
const GROUPS: readonly SeedGroup[] = [
  {
    id: 'quayside',
    name: 'Quayside',
    about: 'Whoever walks past may sit down',
    hasPicture: true,
    members: ['owner', 'bob', 'greta', 'lin', 'mateo', 'sven', 'amara'],
    moderators: ['greta'],
    lines: [
      {
        by: 'greta',
        at: [3, '07:40'],
        text: 'The ferry was on time. I have written it down, nobody will believe me otherwise.',
        reactions: { '⛴️': ['bob', 'owner', 'lin'] },
      },
      { by: 'bob', at: [3, '07:52'], id: 'bench', text: 'New bench on the quay. Oak, three legs, no wobble.' },
      { by: 'lin', at: [3, '07:55'], replyTo: 'bench', text: 'Why three?' },
      {
        by: 'bob',
        at: [3, '07:56'],
        text: 'Because four always argue.',
        reactions: { '😂': ['lin', 'sven', 'amara', 'alice'] },
      },
      { by: 'amara', at: [2, '16:20'], text: 'Twenty-three children have now sat on the bench. It holds.' },
      {
        by: 'owner',
        at: [1, '18:05'],
        text: 'Somebody left a glove on the railing. Left hand, blue, looks lonely.',
        editedTo:
          'Somebody left a glove on the railing. Left hand, blue, looks less lonely since I gave it a stone to hold.',
      },
      { by: 'mateo', at: [1, '23:48'], text: 'The glove is mine. The stone can stay.' },
      {
        by: 'alice',
        at: [0, '06:58'],
        pictures: 1,
        text: 'Fog up to the third lamp. Whoever comes by bicycle, ring the bell.',
      },
      {
        by: 'sven',
        at: [0, '07:15'],
        text: 'I rang. A seal answered.',
        reactions: { '🦭': ['alice', 'greta', 'bob'] },
      },
    ],
  },
  {
    id: 'ladder-crew',
    name: 'Ladder crew',
    about: 'For people who have been up there. Ask one of us for the code.',
    marks: ['closed', 'restricted'],
    code: LADDER_CODE,
    members: ['owner', 'sven', 'farid'],
    lines: [
      {
        by: 'sven',
        at: [4, '17:10'],
        text: 'Ladder two has a new rung. Please stop calling it the good one, the others hear you.',
      },
      { by: 'farid', at: [4, '17:22'], text: 'Tested it with the heavy bag. It said nothing.' },
      {
        by: 'alice',
        at: [1, '08:30'],
        text: 'Wind drops at four. That is our hour.',
        reactions: { '🪜': ['sven', 'farid', 'owner'] },
      },
    ],
  },
  {
    id: 'spare-keys',
    name: 'Spare keys',
    about: 'Who has which key, and since when',
    marks: ['private', 'restricted'],
    members: ['owner', 'bob', 'greta'],
    lines: [
      {
        by: 'owner',
        at: [5, '20:00'],
        text: 'Boathouse: Greta. Cellar: Bob. Roof: Alice. The small brass one fits nothing and stays with me.',
      },
      { by: 'greta', at: [5, '20:04'], text: 'I tried it on the lighthouse. It fits nothing there either.' },
      {
        by: 'bob',
        at: [2, '12:15'],
        text: 'The cellar key now hangs on a piece of driftwood, so that nobody pockets it.',
      },
    ],
  },
  {
    id: 'night-watch',
    name: 'Night watch',
    about: 'Company for those who are up anyway',
    marks: ['livekit'],
    members: ['owner', 'bob', 'mateo', 'yuki', 'greta', 'ines'],
    lines: [
      { by: 'mateo', at: [2, '02:10'], text: 'Anybody awake? The harbour lamp blinks in a rhythm I can dance to.' },
      { by: 'yuki', at: [2, '02:14'], text: 'Awake. Please send no video of it.' },
      {
        by: 'mateo',
        at: [1, '01:55'],
        text: 'I am in the voice room with tea. You need not say anything.',
        reactions: { '🍵': ['yuki', 'ines'] },
      },
    ],
  },
  {
    id: 'tide-tables',
    name: 'Tide tables',
    about: 'High, low, and what it took with it',
    members: ['owner', 'alice', 'bob', 'amara', 'farid', 'lin'],
    admins: ['greta'],
    moderators: ['sven'],
    lines: [
      {
        by: 'greta',
        at: [9, '09:00'],
        id: 'rule',
        text: '**Rule of twelfths.** In six hours the water rises by 1, 2, 3, 3, 2 and 1 twelfths. Everything else is opinion.',
        reactions: { '🌊': ['owner', 'amara', 'lin'] },
      },
      { by: 'amara', at: [9, '09:20'], text: 'This goes on the classroom wall.' },
      {
        by: 'sven',
        at: [3, '11:30'],
        id: 'boots',
        text: 'Lost: one boot, size 46, somewhere between low tide and lunch.',
      },
      { by: 'farid', at: [3, '11:48'], replyTo: 'boots', text: 'Found: one very large bucket.' },
      { by: 'greta', at: [0, '06:10'], text: 'High water at 13:20, four metres ten. Move your bicycles.' },
    ],
  },
  {
    id: 'cloud-sightings',
    name: 'Cloud sightings',
    about: 'Say what you saw and where you stood',
    members: ['owner', 'bob', 'greta', 'yuki', 'mateo', 'amara', 'ines', 'jules'],
    lines: [],
  },
];

/**
 * Keep this a multiple of 16, the number of sightings per day. Otherwise the hours, which follow
 * the index, no longer start at six when a new day begins.
 */
const SIGHTINGS = 400;
/**
 * Everybody here has to belong to the group cloud-sightings. Alice is missing from its member
 * list, but joins as its default admin.
 */
const WATCHERS = ['greta', 'yuki', 'alice', 'mateo', 'amara', 'ines', 'jules', 'bob'] as const;
const CLOUDS = [
  'A shelf cloud with a torn edge',
  'Three small ones in a row, like ducks',
  'Something flat and offended',
  'An anvil, far out',
  'Mackerel sky',
  'One that looked like the harbour office',
  'A very tidy wave',
];
const PLACES = ['over the breakwater', 'behind the church', 'above platform two', 'from my kitchen', 'over the cape'];
const REMARKS = ['Gone in ten minutes.', 'It stayed for tea.', 'No rain yet.', 'I waved.', 'Drawn and dated.', ''];
const ANSWERS = ['Saw it too, from below.', 'That was smoke, I was frying fish.', 'Which way did it drift?'];

/** The same at every start. Every fortieth message has a thread. */
function sightings(): Line[] {
  // Each step returns a sighting with its answers, if it has any, and flat() joins these short
  // lists into one.
  return Array.from({ length: SIGHTINGS }, (_, index): Line[] => {
    // Walks through a list in strides and starts over at its end. For index 2 and step 3 it takes
    // entry 6 of the seven clouds. The steps used for the text share no factor with the length of
    // their list, so each list is used in full. With 7 clouds, 5 places and 6 remarks, a text
    // comes back after 210 sightings.
    const pick = <Value>(values: readonly Value[], step: number) => values[(index * step) % values.length]!;
    // Counts back from the newest: indexes 384 to 399 are one day ago, 383 is two days ago and 0
    // is 25 days ago. None is from today, so no sighting can lie in the future.
    const daysAgo = 1 + Math.floor((SIGHTINGS - 1 - index) / 16);
    // The hour runs from 06 to 21 within a day, so that later indexes are later in time. Index 9
    // gives hour 15 and minute 63 % 60, which is 15:03.
    const at = [
      daysAgo,
      `${String(6 + (index % 16)).padStart(2, '0')}:${String((index * 7) % 60).padStart(2, '0')}`,
    ] as const;
    const id = `sighting ${index}`;
    const text = `${pick(CLOUDS, 3)} ${pick(PLACES, 2)}. ${pick(REMARKS, 5)}`.trim();
    // Steps 2, 3 and 4 choose the people who answer. A thread's index is always 7 more than a
    // multiple of 8, so with eight watchers the sighting is by Mateo and the answers are by Jules,
    // Ines and Amara. Nobody answers themselves. Another number of watchers could change that.
    const answers = ANSWERS.map((answer, turn): Line => ({
      by: pick(WATCHERS, turn + 2),
      at,
      text: answer,
      commentOn: id,
    }));
    // The indexes 39, 79 and so on up to 399 pass this test. That makes ten threads with three
    // answers each, and 430 lines in all.
    return [{ by: pick(WATCHERS, 5), at, id, text }, ...(index % 40 === 39 ? answers : [])];
  }).flat();
}

interface Places {
  readonly relay: MemoryRelay;
  readonly rules: GroupRules;
  readonly media: MediaServer;
}

/**
 * Fills the relay and registers the groups in one go, without waiting. Only the cloud sightings
 * are still arriving when it returns, so a test that needs all of them has to wait for them.
 */
export function seedGroups({ media, relay, rules }: Places): void {
  const foundedSecs = nowSecs() - FOUNDED_SECS;
  const put = (bytes: Uint8Array) => media.put(bytes, 'image/png', memberNamed('alice').pubkey);
  // Shared by all groups, so that their days are counted back from the same moment.
  const talk: TalkPlace = { relay: relay.url, nowMs: Date.now(), putPicture: put };
  for (const group of GROUPS) {
    // Alice is the admin only where a group names no admins. In tide-tables the list has Greta
    // alone, and Alice is an ordinary member there.
    const { about, admins = ['alice'], code, hasPicture, id, marks = [], moderators = [], name } = group;
    // Being an admin wins over being a moderator. Everybody else gets an empty list, which still
    // makes them a member.
    const roles = (member: MemberName) =>
      admins.includes(member) ? ['admin'] : moderators.includes(member) ? ['moderator'] : [];
    const members = new Set([...admins, ...moderators, ...group.members]);
    // Kept as an array because it is used twice: for the relay, and for finding the messages to
    // pin.
    const events = [...writeTalk(group, talk)];
    relay.add(...events);
    rules.found(
      {
        ...NEW_GROUP,
        id,
        tags: [
          ['name', name],
          ['about', about],
          ...(hasPicture
            ? [
                ['picture', put(drawPictureOf(name))],
                ['banner', put(drawPictureOf(name, 960, 240))],
              ]
            : []),
          ...marks.map((mark) => [mark]),
        ],
        members: new Map([...members].map((member) => [memberNamed(member).pubkey, roles(member)])),
        codes: new Set(code ? [code] : []),
        pins: id === 'tide-tables' ? pinsOf(events) : [],
      },
      foundedSecs,
    );
  }
  // Comes after the loop because these events carry the id of the group tide-tables, which has to
  // be founded by then.
  relay.add(...cleanUpDay());
  // Not awaited. The function runs up to its first pause before control returns here.
  void addSightings(relay, talk);
}

/** References to the two messages that answer frequent questions. */
const pinsOf = (events: readonly NostrEvent[]): string[][] =>
  events.filter(({ content }) => /^(\*\*Rule|Lost)/.test(content)).map(({ id }) => ['e', id]);

/** An event next Saturday, and the answers of those invited. */
function cleanUpDay(): NostrEvent[] {
  const created_at = nowSecs() - 2 * DAY;
  const start = new Date();
  // Gives 1 to 7 days. On a Wednesday, (6 - 3 + 7) % 7 is 3. On a Saturday the result is 0, which
  // the fallback turns into 7, so the event is never today or already over.
  start.setDate(start.getDate() + ((6 - start.getDay() + 7) % 7 || 7));
  // Ten o'clock in the local time zone. Setting the milliseconds to zero also makes the division
  // below give whole seconds.
  start.setHours(10, 0, 0, 0);
  const startSecs = start.getTime() / 1_000;
  const greta = memberNamed('greta');
  const h = ['h', 'tide-tables'];
  const event = greta.sign({
    kind: 31_923,
    created_at,
    content: 'Bring gloves. The sea brings the rest.',
    tags: [
      ['d', 'beach-clean-up'],
      h,
      ['title', 'Beach clean-up at low water'],
      ['start', String(startSecs)],
      ['end', String(startSecs + 7_200)],
      ['location', 'Below the breakwater'],
    ],
  });
  // An address consists of kind, author and d tag. It repeats the values signed above, so a change
  // there has to be made here too, or the answers point to nothing.
  const address = `31923:${greta.pubkey}:beach-clean-up`;
  // All four belong to tide-tables, Sven as its moderator.
  const answers = { sven: 'accepted', amara: 'accepted', farid: 'tentative', lin: 'declined' } as const;
  // The answers are dated ten minutes after the event, so they never seem older than what they
  // answer.
  return [
    event,
    ...Object.entries(answers).map(([name, status]) =>
      memberNamed(name as MemberName).sign({
        kind: 31_925,
        created_at: created_at + 600,
        content: '',
        tags: [['a', address], ['d', `rsvp:${address}`], h, ['status', status], ['e', event.id], ['p', greta.pubkey]],
      }),
    ),
  ];
}

/** Runs in the background, so that the network starts without waiting. */
async function addSightings(relay: MemoryRelay, talk: TalkPlace): Promise<void> {
  // The id has to match the group in GROUPS that has no lines of its own.
  for (const event of writeTalk({ id: 'cloud-sightings', lines: sightings() }, talk)) {
    relay.add(event);
    // Lets the event loop turn after each event, so that requests are served while the list is
    // still growing.
    await nextTurn();
  }
}
