import '#src/styles/styles.css';
import { expect, onTestFinished, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { ChatMessage } from '#src/chat/timeline/message/chat-message.tsx';
import { JONAH, messageBy, MIRA, renderMessages } from '#src/chat/timeline/message/message.fixture.tsx';
import { watchTabKey } from '#src/chat/timeline/message/row/tab-key.ts';
import { PostMessage } from './post-message.tsx';

test('Tab moves through the actions of a post, and then to its comments', async () => {
  const onReply = vi.fn<(message: TimelineMessage) => void>();
  const post = messageBy(MIRA, 'Who brings the telescope?');
  const { screen } = await renderMessages(
    <section>
      <PostMessage event={post} canWrite onReply={onReply} />
      {['I do', 'Me too'].map((text) => (
        <ChatMessage key={text} event={messageBy(JONAH, text)} />
      ))}
    </section>,
  );
  onTestFinished(watchTabKey());
  await expect.element(screen.getByRole('button', { name: 'Reply' })).toBeVisible();
  const names: string[] = [];
  while (names.length < 12 && !names.at(-1)?.includes('Me too')) {
    await userEvent.keyboard('{Tab}');
    const { ariaLabel, textContent } = document.activeElement!;
    names.push(ariaLabel ?? textContent);
  }
  expect(names[0]).toContain('telescope');
  expect(names).toEqual(expect.arrayContaining(['Mira', 'Reply', 'More actions', expect.stringContaining('Me too')]));
});
