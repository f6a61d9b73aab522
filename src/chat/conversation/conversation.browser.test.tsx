import '#src/styles/fonts.ts';
import '#src/styles/styles.css';
import { useState } from 'react';
import { beforeEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import type { AppRoute } from '#src/shell/routes/route-path.ts';
import type { TimelineMessage, TimelineTransport } from '../timeline/fold/types.ts';
import { ADA, messageBy, MIRA, renderMessages } from '../timeline/message/message.fixture.tsx';
import { Conversation } from './conversation.tsx';

const ROOM: AppRoute = { kind: 'dm' };
const FIRST = messageBy(MIRA, 'Is the ladder back?');

/** A chat of a kind of its own: notes that stay on this page. */
function useNotes(): [TimelineTransport, (content: string, tags: string[][]) => Promise<void>] {
  const [messages, setMessages] = useState<readonly TimelineMessage[]>([FIRST]);
  const [hearts, setHearts] = useState<ReadonlySet<string>>(new Set());
  const transport: TimelineTransport = {
    messages,
    isLoading: false,
    canWrite: true,
    canModerate: false,
    reactionsFor: (id) => ({
      tallies: hearts.has(id) ? [{ key: '❤️', count: 1, pubkeys: [ADA], mine: true }] : [],
      react: () => setHearts((known) => new Set(known).add(id)),
    }),
    deleteMessage: ({ id }) => setMessages((known) => known.filter((message) => message.id !== id)),
    editMessage: async ({ id }, content) =>
      setMessages((known) => known.map((message) => (message.id === id ? { ...message, content } : message))),
  };
  const send = async (content: string, tags: string[][]) =>
    setMessages((known) => [...known, messageBy(ADA, content, { tags, created_at: FIRST.created_at + known.length })]);
  return [transport, send];
}

function Notes() {
  const [transport, send] = useNotes();
  return (
    <div className="flex h-dvh flex-col">
      <Conversation id="notes" room={ROOM} transport={transport} writing={{ relayUrl: 'dm', groupId: 'notes', send }} />
    </div>
  );
}

const messages = page.getByRole('region', { name: 'Messages' });
const rowOf = (text: string) => messages.getByRole('article').filter({ hasText: text });
const box = page.getByRole('textbox', { name: 'Message this channel…' });

beforeEach(() => page.viewport(900, 600));

test('a new kind of chat is written, answered, edited and reacted in with nothing but its transport', async () => {
  await renderMessages(
    <MemoryRouter initialEntries={['/dm']}>
      <Notes />
    </MemoryRouter>,
  );
  await expect.element(rowOf(FIRST.content)).toBeVisible();
  await box.click();
  await userEvent.keyboard('Since this morning{Enter}');
  await expect.element(rowOf('Since this morning')).toBeVisible();

  await rowOf(FIRST.content).hover();
  await page.getByRole('button', { name: 'Reply' }).first().click();
  await box.click();
  await userEvent.keyboard('It leans on the shed{Enter}');
  await expect.element(rowOf('It leans on the shed')).toHaveTextContent(FIRST.content);

  await userEvent.keyboard('{ArrowUp}');
  const editor = messages.getByRole('textbox');
  await editor.fill('It leans on the wall');
  await userEvent.keyboard('{Enter}');
  await expect.element(rowOf('It leans on the wall')).toBeVisible();
  await expect.element(rowOf('It leans on the shed')).not.toBeInTheDocument();

  await rowOf(FIRST.content).first().hover();
  await page.getByRole('button', { name: '❤️' }).first().click();
  await expect.element(rowOf(FIRST.content).first().getByRole('button', { name: /❤️/ }).first()).toBeVisible();
});
