import '#src/styles/fonts.ts';
import '#src/styles/styles.css';
import { Droplet, Flame } from 'lucide-react';
import { useEffect, useState } from 'react';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent, type Locator } from 'vitest/browser';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { recentShareTargets } from '#src/media/device/recent-share-targets.ts';
import { useIsCovered } from '#src/shell/gestures/covers.ts';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import { buildRoutePath, type AppRoute, type TavrineRoute } from '#src/shell/routes/route-path.ts';
import { mergeTimelineEntries } from '../timeline/entries/merge-timeline-entries.ts';
import type { DrawnEntry } from '../timeline/entries/types.ts';
import type { MessageReactions, TimelineMessage, TimelineTransport } from '../timeline/fold/types.ts';
import { ChatComposer } from '../composer/chat-composer.tsx';
import { MessageBody } from '../timeline/message/message-body.tsx';
import { ADA, JONAH, LENA, messageBy, MIRA, renderMessages } from '../timeline/message/message.fixture.tsx';
import { MessageExtraActionsContext } from '../timeline/message/menu/extra-actions.ts';
import { watchTabKey } from '../timeline/message/row/tab-key.ts';
import {
  UserModerationContext,
  type UserModerationRules,
} from '../timeline/panels/moderation/user-moderation-context.ts';
import type { ReportReaders } from '../timeline/panels/report/report.ts';
import { Conversation } from './conversation.tsx';
import type { ConversationProps, MessageSurroundings } from './types.ts';

vi.mock(import('../composer/chat-composer.tsx'), { spy: true });
vi.mock(import('../timeline/message/message-body.tsx'), { spy: true });

const ROOM: AppRoute = { kind: 'dm' };
const FIRST = messageBy(MIRA, 'Is the ladder back?');
let arrive: (message: TimelineMessage) => void;
/** Releases all but the newest message; the others return when the user scrolls up. */
let letGo: () => void;
let remove: (message: TimelineMessage) => void;

/** A simple kind of chat: notes that exist only on this page. */
function useNotes(): [TimelineTransport, (content: string, tags: string[][]) => Promise<void>] {
  const [messages, setMessages] = useState<readonly TimelineMessage[]>([FIRST]);
  const [hasMore, setHasMore] = useState(false);
  const [isLiked, setLiked] = useState(false);
  useEffect(() => {
    arrive = (message) => setMessages((known) => [...known, message]);
    letGo = () => {
      setMessages((known) => known.slice(-1));
      setHasMore(true);
    };
    remove = ({ id }) => setMessages((known) => known.filter((message) => message.id !== id));
  }, []);
  const reactions: MessageReactions = {
    tallies: isLiked ? [{ key: '❤️', count: 1, pubkeys: [ADA], mine: true }] : [],
    react: () => setLiked(!isLiked),
  };
  const transport: TimelineTransport = {
    messages,
    hasMore,
    isLoading: false,
    canWrite: true,
    canModerate: false,
    reactionsFor: (id) => (id === FIRST.id ? reactions : undefined),
    deleteMessage: ({ id }) => setMessages((known) => known.filter((message) => message.id !== id)),
    editMessage: async ({ id }, content) =>
      setMessages((known) => known.map((message) => (message.id === id ? { ...message, content } : message))),
  };
  const send = async (content: string, tags: string[][]) =>
    setMessages((known) => [...known, messageBy(ADA, content, { tags, created_at: FIRST.created_at + known.length })]);
  return [transport, send];
}

interface NotesProps extends Partial<ConversationProps> {
  /** Other entries between the notes. */
  readonly others?: readonly DrawnEntry[];
}

function Notes({ others = [], ...places }: NotesProps) {
  const [transport, send] = useNotes();
  return (
    <div className="flex h-dvh flex-col">
      <Conversation
        id="notes"
        room={ROOM}
        transport={transport}
        entries={mergeTimelineEntries(transport.messages, others)}
        writing={{ groupId: 'notes', send }}
        {...places}
      />
    </div>
  );
}

const NOTHING: readonly TimelineMessage[] = [];

const messages = page.getByRole('region', { name: 'Messages' });
const rowOf = (text: string) => messages.getByRole('article').filter({ hasText: text });
const box = page.getByRole('textbox', { name: 'Message this channel…' });

const open = (places?: NotesProps) =>
  renderMessages(
    <MemoryRouter initialEntries={['/dm']}>
      <Notes {...places} />
    </MemoryRouter>,
  );

beforeEach(() => page.viewport(900, 600));

test('a chat that provides only a transport can send, reply, edit and react', async () => {
  await open();
  await expect.element(rowOf(FIRST.content)).toBeVisible();
  await box.click();
  await userEvent.keyboard('Since this morning{Enter}');
  await expect.element(rowOf('Since this morning')).toBeVisible();
  // From now on, the phone's share sheet offers this chat.
  await expect.poll(() => recentShareTargets(ADA).map(({ route }) => route)).toEqual(['/dm']);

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

test('arrow keys move between messages, and focus returns after a jump, a picker or a reaction', async () => {
  await open();
  const answer = messageBy(JONAH, 'It leans on the shed', { tags: [['q', FIRST.id, '', MIRA]] });
  arrive(answer);
  arrive(messageBy(LENA, 'See [the plan](https://plans.example)'));
  await expect.element(rowOf('See the plan')).toBeVisible();
  const press = (keys: string) => userEvent.keyboard(keys);
  const goTo = (target: Locator, key: string) =>
    expect.poll(async () => document.activeElement === target.element() || press(key), { interval: 10 }).toBe(true);
  const choose = async (name: string) => {
    await press('{Shift>}{F10}{/Shift}');
    const item = page.getByRole('menuitem', { name, exact: true });
    await expect.element(item).toBeVisible();
    await goTo(item, '{ArrowDown}');
    await press('{Enter}');
  };

  onTestFinished(watchTabKey());
  await box.click();
  await press('{Shift>}{Tab}{/Shift}');
  await expect.element(rowOf('See the plan')).toHaveFocus();
  await press('{ArrowUp}');
  await expect.element(page.getByRole('article', { name: /^Jonah .* In reply to Mira Is the ladder/ })).toHaveFocus();
  await press('{Tab}');
  await expect.element(rowOf(answer.content).getByRole('button', { name: /^Mira/ })).toHaveFocus();
  await press('{Enter}');
  await expect.element(rowOf(FIRST.content).first()).toHaveFocus();

  await choose('React with ❤️');
  await expect.element(page.getByRole('article', { name: /ladder back\? ❤️, 1 reaction$/ })).toHaveFocus();
  await choose('Add reaction');
  await expect.element(page.getByRole('dialog', { name: 'Add reaction' })).toBeVisible();
  await press('{Escape}');
  await expect.element(rowOf(FIRST.content).first()).toHaveFocus();
  const pill = rowOf(FIRST.content).getByRole('button', { name: '❤️, 1 reaction' });
  await goTo(pill, '{Tab}');
  await press('{Enter}');
  await expect.element(pill).not.toBeInTheDocument();
  await expect.element(rowOf(FIRST.content).first()).toHaveFocus();
});

test('“Jump to present” moves the keyboard focus to the newest message', async () => {
  await open();
  for (let at = 1; at <= 60; at++) arrive(messageBy(MIRA, `Answer ${at}.`, { created_at: FIRST.created_at + at }));
  await expect.element(rowOf('Answer 60.')).toBeInViewport();
  const isAtTop = () => {
    messages.element().scrollTop = 0;
    return rowOf('Answer 1.').query() !== null;
  };
  await expect.poll(isAtTop).toBe(true);
  const jump = page.getByRole('button', { name: 'Jump to present' });
  await expect.element(jump).toBeVisible();
  (jump.element() as HTMLElement).focus();
  await userEvent.keyboard('{Enter}');
  await expect.element(rowOf('Answer 60.')).toHaveFocus();
});

test('a message at the upper edge stays in view while it is edited', async () => {
  await open();
  await box.click();
  await userEvent.keyboard('It leans on the shed{Enter}');
  await expect.element(rowOf('It leans on the shed')).toBeVisible();
  const isAtEdge = () => {
    const text = rowOf('It leans on the shed').getByText('It leans on the shed').element();
    return text.getBoundingClientRect().top - messages.element().getBoundingClientRect().top < 30;
  };
  for (let at = 1; !isAtEdge(); at++) {
    arrive(messageBy(MIRA, `Answer ${at}`, { created_at: FIRST.created_at + 10 + at }));
    await expect.element(rowOf(`Answer ${at}`).last()).toBeInViewport();
  }
  await userEvent.keyboard('{ArrowUp}');
  const isSeen = async () => {
    for (const part of [messages.getByRole('textbox'), messages.getByRole('button', { name: 'Save' })]) {
      await expect.element(part).toBeInViewport({ ratio: 1 });
    }
  };
  await isSeen();
  await page.viewport(900, 350); // Simulates an open on-screen keyboard.
  await isSeen();
  const field = messages.getByRole('textbox').element();
  field.blur();
  messages.element().scrollTop = 10_000;
  await page.viewport(900, 400);
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(field.getBoundingClientRect().bottom).toBeLessThan(messages.element().getBoundingClientRect().top);
});

test('a new message renders only its own row, and does not re-render the composer', async () => {
  await open();
  await box.click();
  await expect.element(rowOf(FIRST.content)).toBeVisible();
  await expect.poll(() => document.querySelector('[data-painted]')).not.toBeNull();
  vi.mocked(MessageBody).mockClear();
  vi.mocked(ChatComposer).mockClear();
  arrive(messageBy(JONAH, 'I have it'));
  await expect.element(rowOf('I have it')).toBeVisible();
  expect(new Set(vi.mocked(MessageBody).mock.calls.map(([{ event }]) => event.content))).toEqual(
    new Set(['I have it']),
  );
  expect(ChatComposer).not.toHaveBeenCalled();
});

test('a rejected reply still answers the same message when it is sent again', async () => {
  const send = vi.fn<NonNullable<ConversationProps['writing']>['send']>().mockRejectedValueOnce(new Error('blocked:'));
  await open({ writing: { groupId: 'refusing', send } });
  await rowOf(FIRST.content).hover();
  await page.getByRole('button', { name: 'Reply' }).first().click();
  await box.fill('On the roof');
  await userEvent.keyboard('{Enter}');
  await expect.element(box).toHaveValue('On the roof');
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => send.mock.calls.map(([, , replyTo]) => replyTo?.id)).toEqual([FIRST.id, FIRST.id]);
});

test('the reply bar still shows the message after the conversation has unloaded it', async () => {
  await open();
  await rowOf(FIRST.content).hover();
  await page.getByRole('button', { name: 'Reply' }).first().click();
  arrive(messageBy(JONAH, 'I have it'));
  letGo();
  await expect.element(rowOf(FIRST.content)).not.toBeInTheDocument();
  await expect.element(page.getByRole('button', { name: 'Replying to' })).toHaveTextContent(FIRST.content);
});

test('the reply bar shows only the author of a message that was deleted', async () => {
  await open();
  await rowOf(FIRST.content).hover();
  await page.getByRole('button', { name: 'Reply' }).first().click();
  const bar = page.getByRole('button', { name: 'Replying to' });
  await expect.element(bar).toHaveTextContent(FIRST.content);
  remove(FIRST);
  await expect.element(bar).toHaveTextContent(/Mira$/);
});

test('Conversation renders insteadOfComposer, messageExtras and messageActions', async () => {
  const stranger = { identityOverride: { name: 'Somebody nearby' } };
  const onSelect = vi.fn<() => void>();
  await open({
    insteadOfComposer: <p>The page is full.</p>,
    messageExtras: () => stranger,
    messageActions: () => [{ id: 'burn', label: 'Burn it', icon: Flame, onSelect }],
  });
  await expect.element(page.getByRole('article', { name: /^Somebody nearby/ })).toBeVisible();
  await expect.element(page.getByText('The page is full.')).toBeVisible();
  expect(box.query()).toBeNull();
  await page.getByText(FIRST.content).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Burn it' }).click();
  expect(onSelect).toHaveBeenCalledOnce();
});

test('an entry that is not a message is placed by its time, and rendered once', async () => {
  const draw = vi.fn<DrawnEntry['draw']>(() => <p>Jonah has watered the roof.</p>);
  await open({ others: [{ id: 'watered', createdAt: FIRST.created_at + 1, author: JONAH, draw }] });
  await expect.element(page.getByText('Jonah has watered the roof.')).toBeVisible();
  arrive(messageBy(MIRA, 'Thank you', { created_at: FIRST.created_at + 2 }));
  await expect.element(rowOf('Thank you')).toBeVisible();
  expect(messages.element().textContent).toMatch(/ladder back.*watered the roof.*Thank you/);
  expect(draw).toHaveBeenCalledOnce();
});

test('aroundMessage can begin a new group and hide messages', async () => {
  const bands: Readonly<Record<string, MessageSurroundings>> = {
    'The cellar is wet': { beginsGroup: true, draw: (row) => <section aria-label="The cellar">{row}</section> },
    'Very wet': { draw: () => null },
  };
  await open({ aroundMessage: ({ content }) => bands[content] });
  for (const text of ['I need it', 'The cellar is wet', 'Very wet', 'And dark']) arrive(messageBy(MIRA, text));
  await expect.element(rowOf('And dark')).toBeVisible();
  await expect.element(page.getByRole('region', { name: 'The cellar' }).getByRole('article')).toBeVisible();
  expect(rowOf('Very wet').query()).toBeNull();
  const named = messages.getByRole('button', { name: 'Mira' }).elements();
  expect(named.map((name) => name.closest('article')?.textContent)).toEqual([
    expect.stringContaining(FIRST.content),
    expect.stringContaining('The cellar is wet'),
  ]);
});

test('new items of an open menu don’t move the others under the pointer', async () => {
  const pageWith = (rules: Partial<UserModerationRules>, labels: readonly string[]) => (
    <MemoryRouter initialEntries={['/dm']}>
      <UserModerationContext value={{ actionsFor: () => [], ...rules }}>
        <MessageExtraActionsContext value={() => labels.map((label) => ({ id: label, label, onSelect: () => {} }))}>
          <Notes />
        </MessageExtraActionsContext>
      </UserModerationContext>
    </MemoryRouter>
  );
  const { update } = await renderMessages(pageWith({ reportTo: 'nobody' }, ['Water']));
  await page.getByText(FIRST.content).click({ button: 'right' });
  const water = page.getByRole('menuitem', { name: 'Water' });
  await expect.element(water).toBeVisible();
  const placeOf = () => water.element().getBoundingClientRect().top;
  await Promise.all(
    page
      .getByRole('menu')
      .element()
      .getAnimations()
      .map(({ finished }) => finished),
  );
  const before = placeOf();
  update(pageWith({}, ['Prune', 'Water']));
  await expect.element(page.getByRole('menuitem', { name: 'Prune' })).toBeInTheDocument();
  expect(placeOf()).toBe(before);
  await page.getByRole('menuitem', { name: 'Moderation' }).hover();
  await expect.element(page.getByRole('menuitem', { name: 'Report message' })).toBeVisible();
});

test('UserModerationContext provides the moderation actions and the recipient of reports', async () => {
  const water = vi.fn<() => void>();
  const sendReport = vi.fn<ReportReaders['sendReport']>(async () => {});
  const actions = [{ id: 'water', label: 'Water their plants', icon: Droplet, onSelect: water }];
  const rules = { actionsFor: () => actions, reportTo: { audience: 'The caretaker reads it.', sendReport } };
  await renderMessages(
    <MemoryRouter initialEntries={['/dm']}>
      <UserModerationContext value={rules}>
        <Notes />
      </UserModerationContext>
    </MemoryRouter>,
  );
  const choose = async (name: string) => {
    await page.getByText(FIRST.content).click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Moderation' }).hover();
    await page.getByRole('menuitem', { name }).click();
  };
  await choose('Water their plants');
  expect(water).toHaveBeenCalledOnce();

  await choose('Report message');
  await expect.element(page.getByText('The caretaker reads it.')).toBeVisible();
  await page.getByRole('combobox', { name: 'Reason' }).click();
  await page.getByRole('option', { name: 'Spam or scam' }).click();
  await page.getByRole('checkbox', { name: /Also block/ }).click();
  await page.getByRole('button', { name: 'Report', exact: true }).click();
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  const { id: eventId, pubkey } = FIRST;
  expect(sendReport).toHaveBeenCalledExactlyOnceWith({ target: { pubkey, eventId }, reason: 'spam', comment: '' });
});

test('ArrowUp edits the user’s last message, however far up it is', async () => {
  const own = messageBy(ADA, 'Since this mornig', { created_at: FIRST.created_at - 100 });
  const others = Array.from({ length: 60 }, (_, at) =>
    messageBy(at % 2 ? MIRA : JONAH, `Step ${at}`, { created_at: FIRST.created_at + at }),
  );
  const edits: string[] = [];
  const transport: TimelineTransport = {
    messages: [own, ...others],
    isLoading: false,
    canWrite: true,
    canModerate: false,
    editMessage: async (_message, text) => void edits.push(text),
  };
  await open({ transport, entries: mergeTimelineEntries(transport.messages, []) });
  await expect.element(rowOf('Step 59')).toBeVisible();
  await box.click();
  await userEvent.keyboard('{ArrowUp}');
  const editor = page.getByRole('textbox', { name: 'Edit message' });
  await expect.element(editor).toBeInViewport();
  await expect.element(editor).toHaveFocus();
  await userEvent.keyboard('{Control>}a{/Control}Since this morning{Enter}');
  expect(edits).toEqual(['Since this morning']);
});

test('replies hide the quoted text of a user whom the reader has blocked', async () => {
  await renderMessages(
    <MemoryRouter initialEntries={['/dm']}>
      <MuteListContext value={{ mutedPubkeys: new Set([MIRA]), ready: true, wireReady: true, configReady: true }}>
        <Notes />
      </MuteListContext>
    </MemoryRouter>,
  );
  const answerTo = (id: string) => [
    ['q', id, '', MIRA],
    ['quote', 'the ladder'],
  ];
  arrive(messageBy(JONAH, 'It is', { tags: answerTo(FIRST.id) }));
  arrive(messageBy(LENA, 'Indeed', { tags: answerTo('e'.repeat(64)) }));
  await expect.element(rowOf('Indeed')).toBeVisible();
  expect(messages.getByText('A message you chose not to see').elements()).toHaveLength(2);
  expect(messages.getByText('ladder').elements()).toEqual([]);
});

test.each([
  ['who can write', true],
  ['who can only read', false],
])('a user %s can open a thread, which covers the conversation', async (_, canWrite) => {
  const channel: TavrineRoute = { kind: 'tavrine', communityId: 'c0', channelId: 'e1' };
  const answer = messageBy(JONAH, 'On the shed', { kind: 1111, tags: [['e', FIRST.id]] });
  const ofBlocked = messageBy(LENA, 'Behind the shed', { kind: 1111, tags: [['e', FIRST.id]] });
  const ofStranger = messageBy(ADA, 'Under the shed', { kind: 1111, tags: [['e', FIRST.id]] });
  const answers = [answer, ofBlocked, ofStranger];
  const Channel = () => {
    const [transport, send] = useNotes();
    const replies = {
      threadRepliesFor: (id: string) => (id === FIRST.id ? answers : NOTHING),
      sendThreadReply: async () => {},
      doubtfulIds: new Set([ofStranger.id]),
    };
    const isSeen = !useIsCovered();
    return (
      <div className="flex h-dvh flex-col" data-seen={isSeen}>
        <Conversation
          id="e1"
          room={channel}
          transport={{ ...transport, ...replies, canWrite }}
          writing={{ groupId: 'e1', send }}
          threads={{ rootId: undefined, onRead: () => {} }}
        />
      </div>
    );
  };
  const { screen } = await renderMessages(
    <MemoryRouter initialEntries={[buildRoutePath(channel)]}>
      <MuteListContext value={{ mutedPubkeys: new Set([LENA]), ready: true, wireReady: true, configReady: true }}>
        <Channel />
      </MuteListContext>
    </MemoryRouter>,
  );
  const isSeen = () => screen.container.querySelector('[data-seen]')?.getAttribute('data-seen');
  expect(isSeen()).toBe('true');
  await page.getByRole('button', { name: /1 reply/ }).click();
  const thread = page.getByRole('region', { name: 'Thread' });
  await expect.element(thread.getByText('On the shed')).toBeVisible();
  expect(thread.getByText('Under the shed').query()).toBeNull();
  await thread.getByRole('button', { name: /under old keys/ }).click();
  await expect.element(thread.getByText('Under the shed')).toBeVisible();
  expect([messages, box].map((each) => each.element().closest('[inert]') !== null)).toEqual([true, true]);
  expect(isSeen()).toBe('false');
  expect(document.activeElement?.closest('.thread-column')).not.toBeNull();
  await page.getByRole('button', { name: 'Close thread' }).click();
  await expect.poll(isSeen).toBe('true');
  expect(document.activeElement).toBe(rowOf(FIRST.content).element());
});
