import { expect, test } from 'vitest';
import { REACTION_KIND } from '#src/core/nostr/kinds.ts';
import { Person } from '../person.fixture.ts';
import { editDm17Message } from '../protocol/edit-message.ts';
import { dm17RowOf } from '../protocol/rumor.ts';
import type { Dm17RumorRow } from '../types.ts';
import { foldConversation } from './fold-conversation.ts';

const [me, ana] = [new Person(), new Person()];
const NOW = 1_800_000_000;
const rowOf = (rumor: ReturnType<Person['rumor']>) => dm17RowOf(rumor, me.pubkey)!;

test('a message that is edited twice in one second keeps its position, reactions and replies', () => {
  const first = { ...rowOf(ana.rumor([me], { content: 'frist', createdAt: NOW })), arrivedAt: NOW + 60 };
  const between = rowOf(me.rumor([ana], { content: 'me', createdAt: NOW + 30 }));
  const answer = rowOf(me.rumor([ana], { content: 'yes', createdAt: NOW + 90, tags: [['e', first.rumorId]] }));
  const heart = rowOf(me.rumor([ana], { kind: REACTION_KIND, content: '❤️', tags: [['e', first.rumorId]] }));
  const change = (row: Dm17RumorRow, text: string) => {
    const { deletion, replacement } = editDm17Message(row, [me.pubkey], text, [], NOW + 100);
    return [rowOf(replacement), rowOf(deletion)] as const;
  };
  const [second, firstGone] = change(first, 'first');
  const [third, secondGone] = change(second, 'First!');

  const folded = foldConversation([third, second, between, answer, heart, secondGone, firstGone, first], 0);
  expect(folded.messages.map(({ content }) => content)).toEqual(['me', 'First!', 'yes']);
  expect(folded.reactionsByTarget.get(third.rumorId)).toEqual([heart]);
  expect(folded.messages.at(-1)?.tags).toContainEqual(['e', third.rumorId]);
});
