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
  ['the latest entry counts', [entry({ destinations: [FILMS] }, { ms: 2 }), entry({ destinations: [MUSIC] })], [FILMS]],
  [
    'of two entries with the same time, the greater id counts',
    [entry({ destinations: [FILMS] }, { rumorId: hex('f') as never }), entry({ destinations: [MUSIC] })],
    [FILMS],
  ],
  ['“add” keeps a message in its own channel', [entry({ destinations: [MUSIC], op: 'add' })], [CHAT, MUSIC]],
  [
    '“add” keeps the topics of earlier entries',
    [entry({ destinations: [MUSIC] }), entry({ destinations: [FILMS, MUSIC], op: 'add' }, { ms: 2 })],
    [MUSIC, FILMS],
  ],
  [
    '“add” uses its bases if earlier entries are missing',
    [entry({ destinations: [FILMS], op: 'add', bases: { [MESSAGE]: [MUSIC, HIDDEN] } })],
    [MUSIC, FILMS],
  ],
  ['the single destination of older versions is read', [entry({ destination: MUSIC })], [MUSIC]],
  ['an entry with a hidden channel is ignored', [entry({ destinations: [MUSIC, HIDDEN] })], undefined],
  ['a deleted topic is dropped from an entry', [entry({ destinations: [DELETED, MUSIC] })], [MUSIC]],
  ['a message returns to its channel if its topic is deleted', [entry({ destinations: [DELETED] })], undefined],
  [
    'an entry by a member without the permission is ignored',
    [entry({ destinations: [MUSIC] }, { author: 'mallory' as never })],
    undefined,
  ],
  ['an entry for another community is ignored', [entry({ destinations: [MUSIC], community: hex('9') })], undefined],
  ['an entry with more than 100 topics is ignored', [entry({ destinations: Array(101).fill(MUSIC) })], undefined],
])('foldTopicMoves: %s', (_, entries, destinations) => {
  expect(placeOf(...entries)).toEqual(destinations);
});

test('a reply has the topics of its root, but only in the same channel', () => {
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

test('withReplies adds direct and nested replies', () => {
  const comment = (id: string, ...answered: string[]) =>
    ({ id, kind: 1111, tags: answered.map((one) => ['e', one]) }) as unknown as TimelineMessage;
  const first = { id: 'first', kind: 9, tags: [] } as unknown as TimelineMessage;
  const known = [comment('third', 'second'), comment('second', 'first'), comment('other', 'else'), first];
  expect(withReplies([first], known).map(({ id }) => id)).toEqual(['first', 'second', 'third']);
});
