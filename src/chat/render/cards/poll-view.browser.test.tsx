import '#src/styles/styles.css';
import { expect, test, vi } from 'vitest';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { POLL_KIND } from '#src/core/nostr/kinds.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { parsePollTags, tallyPollVotes } from '#src/chat/timeline/fold/events/polls.ts';
import type { MessagePoll, PollVote } from '#src/chat/timeline/fold/types.ts';
import { ChatMessage } from '#src/chat/timeline/message/chat-message.tsx';
import { ADA, JONAH, LENA, messageBy, MIRA, renderMessages } from '#src/chat/timeline/message/message.fixture.tsx';

vi.mock(import('#src/shell/ui/toasts/toast.ts'), { spy: true });

const MINUTE = 60;
const OPTIONS = [
  ['option', 'sat', 'Saturday'],
  ['option', 'sun', 'Sunday'],
];

/** A poll by Mira that counts votes as a channel does. */
async function renderPoll(tags: string[][], given: readonly PollVote[] = [], { canWrite = true } = {}) {
  const event = messageBy(MIRA, 'Which day?', { kind: POLL_KIND, tags: [...OPTIONS, ...tags] });
  const onVote = vi.fn<MessagePoll['vote']>();
  const draw = (votes: readonly PollVote[]) => {
    const vote: MessagePoll['vote'] = async (optionIds) => {
      await onVote(optionIds);
      update(draw([...votes, { pubkey: ADA, optionIds, ms: nowSeconds() * 1000 }]));
    };
    return (
      <ChatMessage
        event={event}
        canWrite={canWrite}
        poll={{ tally: tallyPollVotes(votes, parsePollTags(event), ADA), vote }}
      />
    );
  };
  const { screen, update } = await renderMessages(draw(given));
  await expect.element(screen.getByRole('group', { name: /^Poll/ })).toBeVisible();
  const results = () =>
    screen
      .getByRole('group')
      .getByRole('listitem')
      .elements()
      .map(({ textContent }) => textContent);
  return { onVote, results, screen };
}

test('voting replaces the choices with the results', async () => {
  const others = [JONAH, LENA].map((pubkey) => ({ pubkey, optionIds: ['sat'], ms: 1 }));
  const { onVote, results, screen } = await renderPoll([['endsAt', String(nowSeconds() + 59.5 * MINUTE)]], others);
  await expect.element(screen.getByText('Ends in 59m')).toBeVisible();
  expect(results()).toEqual([]);
  const vote = screen.getByRole('button', { name: 'Vote' });
  await expect.element(vote).toBeDisabled();
  await screen.getByRole('radio', { name: 'Saturday' }).click();
  await screen.getByRole('radio', { name: 'Sunday' }).click();
  await vote.click();
  expect(onVote).toHaveBeenCalledExactlyOnceWith(['sun']);
  await expect.element(screen.getByText('3 votes')).toBeVisible();
  expect(results()).toEqual(['Saturday67%', 'Sunday33%']);
  expect(document.activeElement?.localName).toBe('article');
});

test('a failed vote shows a toast, and can be cast again', async () => {
  const { onVote, results, screen } = await renderPoll([]);
  const refusal = Promise.withResolvers<void>();
  onVote.mockReturnValueOnce(refusal.promise);
  await screen.getByRole('radio', { name: 'Sunday' }).click();
  const vote = screen.getByRole('button', { name: 'Vote' });
  await vote.click();
  await expect.element(vote).toHaveAttribute('aria-busy', 'true');
  refusal.reject(new Error('The signer said no'));
  await expect.poll(() => vi.mocked(toastFailure).mock.lastCall?.[0]).toBe("Couldn't vote");
  await vote.click();
  await expect.poll(results).toEqual(['Saturday0%', 'Sunday100%']);
});

test('a multiple-choice poll sends all choices in one vote', async () => {
  const { onVote, results, screen } = await renderPoll([['polltype', 'multiplechoice']]);
  await screen.getByRole('checkbox', { name: 'Sunday' }).click();
  await screen.getByRole('checkbox', { name: 'Saturday' }).click();
  await screen.getByRole('button', { name: 'Vote' }).click();
  expect(onVote).toHaveBeenCalledExactlyOnceWith(['sun', 'sat']);
  await expect.poll(results).toEqual(['Saturday100%', 'Sunday100%']);
});

test('a long choice stays inside its card', async () => {
  const long = [
    'option',
    'mon',
    'On the first Monday after the ferry has come back from the island, if it is not too windy',
  ];
  const { screen } = await renderPoll([long], [], { canWrite: false });
  const card = screen.getByRole('group').element().getBoundingClientRect();
  const result = screen.getByRole('listitem').last().element().getBoundingClientRect();
  expect(result.right).toBeLessThan(card.right);
});

test.for([
  { why: 'has ended', tags: [['endsAt', String(nowSeconds() - MINUTE)]], canWrite: true },
  { why: 'is for others to answer', tags: [], canWrite: false },
])('a poll that $why shows only its results', async ({ tags, canWrite }) => {
  const { results, screen } = await renderPoll(tags, [], { canWrite });
  expect(results()).toEqual(['Saturday0%', 'Sunday0%']);
  await expect.element(screen.getByRole('button', { name: 'Vote' })).not.toBeInTheDocument();
});
