import '#src/styles/styles.css';
import { expect, test, vi } from 'vitest';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { ADA, JONAH, messageBy, MIRA, renderMessages } from '#src/chat/timeline/message/message.fixture.tsx';
import { hideMessage } from '#src/chat/timeline/list/hidden/hidden-messages.ts';
import { CommunityPageContext, type CommunityPage } from '../community-page.ts';
import { AllMessagesPane } from '#src/community/page/feed/all-messages-pane.tsx';
import { FeedList } from './feed-list.tsx';
import { planFeedRows } from './plan-feed-rows.ts';
import { useCommunityFeed } from './use-community-feed.ts';

vi.mock(import('./use-community-feed.ts'), { spy: true });

const CHANNEL = 'c'.repeat(64) as ChannelId;

test('a reply in the feed shows the message that it answers, and opens it on a click', async () => {
  const tags = [['channel', CHANNEL]];
  const question = messageBy(MIRA, 'Who has the key?', { tags });
  const answer = messageBy(JONAH, 'I have', { tags: [...tags, ['q', question.id, '', MIRA]] });
  const reply = messageBy(MIRA, 'Since when?', { kind: 1111, tags: [...tags, ['E', question.id]] });
  const openMessage = vi.fn<CommunityPage['openMessage']>();
  const page = { channels: [{ idHex: CHANNEL, name: 'keys' }], openMessage };
  const { screen } = await renderMessages(
    <CommunityPageContext value={page as unknown as CommunityPage}>
      <FeedList rows={planFeedRows([reply, answer, question])} />
    </CommunityPageContext>,
  );
  for (const text of ['I have', 'Since when?']) {
    openMessage.mockClear();
    const message = screen.getByRole('article').filter({ hasText: text });
    await message.getByRole('button', { name: /Who has the key/ }).click();
    expect(openMessage).toHaveBeenCalledWith(CHANNEL, question);
  }
});

/** Renders a pane with these messages, in a small window. */
const renderFeed = (messages: readonly TimelineMessage[], config = {}) => {
  vi.mocked(useCommunityFeed).mockReturnValue({
    messages,
    readMessages: messages,
    isLoading: false,
    hasMore: false,
    isLoadingOlder: false,
    loadOlder: () => {},
  });
  return renderMessages(
    <CommunityPageContext value={{ channels: [] } as unknown as CommunityPage}>
      <div className="flex flex-col" style={{ height: 400 }}>
        <AllMessagesPane />
      </div>
    </CommunityPageContext>,
    { config },
  );
};

test('a long feed renders only messages near the visible area', async () => {
  const { screen } = await renderFeed(Array.from({ length: 300 }, (_, at) => messageBy(MIRA, `Message ${at}.`)));
  await expect.element(screen.getByText('Message 0.')).toBeVisible();
  expect(screen.getByRole('article').elements().length).toBeLessThan(50);
  const list = screen.getByRole('region', { name: 'Feed views' }).element();
  list.scrollTop = list.scrollHeight;
  await expect.element(screen.getByText('Message 299.')).toBeVisible();
  expect(screen.getByText('Message 150.').query()).toBeNull();
});

test('the feed leaves out hidden messages and messages with muted words', async () => {
  const messages = ['Lunch?', 'Buy coins now', 'Hidden soon'].map((text) => messageBy(MIRA, text));
  const { screen } = await renderFeed(messages, { mutedWords: ['coins'] });
  const shown = () => ['Lunch?', 'Buy coins now', 'Hidden soon'].filter((text) => screen.getByText(text).query());
  await expect.poll(shown).toEqual(['Lunch?', 'Hidden soon']);
  hideMessage(ADA, messages[2]?.id ?? '');
  await expect.poll(shown).toEqual(['Lunch?']);
});
