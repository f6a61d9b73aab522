import { expect, test, vi } from 'vitest';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { JONAH, messageBy, MIRA, renderMessages } from '#src/chat/timeline/message/message.fixture.tsx';
import { CommunityPageContext, type CommunityPage } from '#src/community/sync/view/community-page.ts';
import { FeedList } from './feed-list.tsx';
import { planFeedRows } from './plan-feed-rows.ts';

const CHANNEL = 'c'.repeat(64) as ChannelId;

test('in the feed an answer and a reply in a thread show what they belong to, and lead there', async () => {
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
