import { expect, test } from 'vitest';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { foldTopicMoves, messageTopics, moveSourcesOf, withReplies } from './topic-moves.ts';

const hex = (letter: string) => letter.repeat(64);
const COMMUNITY = hex('0') as CommunityId;
const [CHAT, MUSIC, FILMS, HIDDEN, DELETED] = ['a', 'b', 'c', 'd', 'f'].map(hex) as [string, ...string[]] as [
  string,
  string,
  string,
  string,
  string,
];
const MESSAGE = hex('1');

const entry = (change: Record<string, unknown>, rumor: Partial<PlainRumor> = {}) => {
  const content = { app: 'app.ostrel.topic-moves.v1', community: COMMUNITY, source: CHAT, ids: [MESSAGE], ...change };
  return { rumorId: hex('e'), author: 'ann', ms: 1, content: JSON.stringify(content), ...rumor } as PlainRumor;
};
const fold = (...entries: readonly PlainRumor[]) =>
  foldTopicMoves(entries, {
    communityId: COMMUNITY,
    mayMove: (author) => author !== 'mallory',
    judge: (channelId) => (channelId === HIDDEN ? 'closed' : channelId === DELETED ? 'gone' : 'shared'),
  });
const placeOf = (...entries: readonly PlainRumor[]) => fold(...entries).get(MESSAGE)?.destinations;

test.each<[string, readonly PlainRumor[], readonly string[] | undefined]>([
  ['a later entry counts', [entry({ destinations: [FILMS] }, { ms: 2 }), entry({ destinations: [MUSIC] })], [FILMS]],
  [
    'of one moment the greater id counts',
    [entry({ destinations: [FILMS] }, { rumorId: hex('f') as never }), entry({ destinations: [MUSIC] })],
    [FILMS],
  ],
  ['a topic is added to the channel', [entry({ destinations: [MUSIC], op: 'add' })], [CHAT, MUSIC]],
  [
    'a topic is added to those before',
    [entry({ destinations: [MUSIC] }), entry({ destinations: [FILMS, MUSIC], op: 'add' }, { ms: 2 })],
    [MUSIC, FILMS],
  ],
  [
    'an entry that has come without those before says where the message was',
    [entry({ destinations: [FILMS], op: 'add', bases: { [MESSAGE]: [MUSIC, HIDDEN] } })],
    [MUSIC, FILMS],
  ],
  ['older programs name one topic', [entry({ destination: MUSIC })], [MUSIC]],
  ['a hidden channel spoils the entry', [entry({ destinations: [MUSIC, HIDDEN] })], undefined],
  ['a deleted topic takes no other along', [entry({ destinations: [DELETED, MUSIC] })], [MUSIC]],
  ['a message comes back from a deleted topic', [entry({ destinations: [DELETED] })], undefined],
  ['others move nothing', [entry({ destinations: [MUSIC] }, { author: 'mallory' as never })], undefined],
  ['another community moves nothing', [entry({ destinations: [MUSIC], community: hex('9') })], undefined],
  ['a message has 100 topics at most', [entry({ destinations: Array(101).fill(MUSIC) })], undefined],
])('%s', (_, entries, destinations) => {
  expect(placeOf(...entries)).toEqual(destinations);
});

test('answers follow what they answer, in its own channel only', () => {
  const moves = fold(entry({ destinations: [MUSIC] }));
  const answer = (channel: string, tags: string[][] = []) => ({
    id: hex('2'),
    kind: 1111,
    tags: [['channel', channel], ['E', MESSAGE], ...tags],
  });
  expect(messageTopics(answer(CHAT), moves)).toEqual([MUSIC]);
  expect(messageTopics(answer(FILMS), moves)).toEqual([FILMS]);
  expect([...moveSourcesOf(moves)]).toEqual([CHAT]);
  expect([...moveSourcesOf(fold(entry({ destinations: [CHAT] })))]).toEqual([]);
});

test('a message takes the answers below it along, and the answers to those', () => {
  const comment = (id: string, ...answered: string[]) =>
    ({ id, kind: 1111, tags: answered.map((one) => ['e', one]) }) as unknown as TimelineMessage;
  const first = { id: 'first', kind: 9, tags: [] } as unknown as TimelineMessage;
  const known = [comment('third', 'second'), comment('second', 'first'), comment('other', 'else'), first];
  expect(withReplies([first], known).map(({ id }) => id)).toEqual(['first', 'second', 'third']);
});
