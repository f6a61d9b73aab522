import 'fake-indexeddb/auto';
import { expect, test } from 'vitest';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import type { ChannelRules } from '#src/community/protocol/rules/channel-rules.ts';
import { idOf, NOW_MS, personOf, rowOf } from '#src/community/sync/rows/chat-row.fixture.ts';
import { communityStore, toUnsignedEvent } from '#src/community/sync/store/community-store.ts';
import { readChannel } from './read-channel.ts';
import type { ExportMessage } from './types.ts';

const communityIdHex = idOf('community') as string as CommunityId;
const channelIdHex = idOf('channel') as string as ChannelId;
const tags = [['channel', channelIdHex]];

const write = (rows: readonly ReturnType<typeof rowOf>[]) =>
  Promise.all(rows.map((row) => communityStore(communityIdHex).event(toUnsignedEvent(row))));

async function read(sinceMs: number, channelRules: ChannelRules = {}): Promise<readonly ExportMessage[]> {
  const rules = { rules: { banned: new Set<never>() }, channelRules, viewer: undefined };
  const signal = new AbortController().signal;
  return (await readChannel({ communityIdHex, channelIdHex, sinceMs, ...rules }, signal)).messages;
}

test('readChannel returns all messages of a crowded second, with much later edits and deletions', async () => {
  const burst = Array.from({ length: 1_000 }, (_, number) => {
    const ms = NOW_MS + (number < 950 ? 1_000 : number * 1_000);
    return rowOf(`message ${number}`, 'ann', { ms, tags });
  });
  const later = { ms: NOW_MS + 10_000_000, tags };
  await write([
    rowOf('first', 'ann', { tags }),
    ...burst,
    rowOf('edit', 'ann', { ...later, on: 'first', kind: 3302, content: 'changed' }),
    rowOf('taken back', 'bob', { ...later, on: 'message 3', kind: 7, content: '🦭' }),
    rowOf('regret', 'bob', { ...later, on: 'taken back', kind: 5 }),
    rowOf('deletion', 'ann', { ...later, on: 'message 7', kind: 5 }),
  ]);
  const messages = await read(0);
  expect(messages).toHaveLength(1_000);
  expect(new Set(messages.map(({ rumorId }) => rumorId)).size).toBe(1_000);
  expect(messages[0]).toMatchObject({ content: 'changed', edited: true });
  expect(messages.flatMap(({ reactions }) => reactions)).toEqual([]);
  expect(await read(NOW_MS + 1_001)).toHaveLength(50);
});

test('readChannel folds messages by strangers under old keys unless a member has answered them', async () => {
  const at = (minutes: number) => ({ ms: NOW_MS - 1_000_000_000 + minutes * 60_000, tags });
  const later = Array.from({ length: 150 }, (_, minute) => rowOf(`chatter ${minute}`, 'ann', at(minute + 3)));
  const answer = (id: string) => ({ ...at(200), tags: [...tags, ['q', idOf(id)]] });
  await write([
    rowOf('hi', 'eve', at(1)),
    rowOf('buy this', 'eve', at(2)),
    ...later,
    rowOf('hi Eve', 'ann', answer('hi')),
    rowOf('I did', 'eve', answer('buy this')),
  ]);
  const isStranger = ({ author }: Pick<ExportMessage, 'author'>) => author === personOf('eve');
  const messages = await read(0, { standing: (row) => (isStranger(row) ? 'doubtful' : 'counts') });
  expect(messages.filter((message) => isStranger(message) && message.folded).map(({ content }) => content)).toEqual([
    'buy this',
    'I did',
  ]);
});
