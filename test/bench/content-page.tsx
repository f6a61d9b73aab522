// Runs in a browser. The messages of a busy channel are rendered by the app and by a Markdown library.
import '#src/styles/styles.css';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { marked } from 'marked';
import type { ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { NostrProvider } from '#src/core/relay/nostr-provider.tsx';
import { EventStoreProvider } from '#src/core/store/use-event-store.tsx';
import { AppProvider } from '#src/shell/theme/app-provider.tsx';
import { ChatContent } from '#src/chat/render/content/chat-content.tsx';

/**
 * Ten kinds of message, from bare words to a fenced code block and a Markdown plan. With 300
 * messages, each text appears 30 times per drawing.
 */
const TEXTS = [
  'good morning everyone!',
  'lol',
  'I think we should **ship it** today, who is in?',
  'see you at 10:30 😀',
  'that was *great*, thanks',
  'have a look at https://docs.example.org/guide/start?page=2#top, it helped me',
  'thanks nostr:npub10elfcs4fr0l0r8af98jlmgdh9c8tcxjvz9qkw038js35mp4dma8qzvjptg for the review!',
  'try `npm run build` first and then:\n```\nnpm start\n```\nworks for me',
  '## Plan\n- write tests\n- fix the *scroll* bug\n- release 1.2\n\n> was it not done before?\nno, see [the notes](https://notes.example.org/a)',
  'So I spent the whole evening reading through the old threads, and most of it still holds. We agreed on small steps, on one person for each topic and on writing things down.\n\nMy proposal: the one who does the work decides, the others may veto once.',
];
const MESSAGES = 300;

const queryClient = new QueryClient();
const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
const root = createRoot(document.body.appendChild(document.createElement('div')));
/**
 * `flushSync` makes React commit before `draw` returns, so the rendering falls within the measured
 * call. Both sides are drawn inside the same providers, which therefore weigh equally on both.
 */
const draw = (children: ReactNode) =>
  flushSync(() =>
    root.render(
      <QueryClientProvider client={queryClient}>
        <AppProvider storageKey="bench">
          <EventStoreProvider>
            <NostrProvider relaySets={relaySets}>{children}</NostrProvider>
          </EventStoreProvider>
        </AppProvider>
      </QueryClientProvider>,
    ),
  );

let round = 0;
/** Each text is new, so that no cache helps. */
const texts = () => {
  // The number is shared by a whole drawing: messages 1 and 11 are both `lol 1`, and in the next
  // drawing both are `lol 2`.
  round++;
  return Array.from({ length: MESSAGES }, (_, index) => `${TEXTS[index % TEXTS.length]} ${round}`);
};

const sides: Record<'ours' | 'theirs', (texts: readonly string[]) => ReactNode> = {
  ours: (all) =>
    all.map((content, index) => (
      <ChatContent key={index} event={{ id: `${round} ${index}`, pubkey: 'a', kind: 9, tags: [], content }} />
    )),
  // `async: false` makes `marked` return a string instead of a promise, and `breaks` keeps single
  // line breaks.
  theirs: (all) =>
    all.map((content, index) => (
      <div key={index} dangerouslySetInnerHTML={{ __html: marked.parse(content, { async: false, breaks: true }) }} />
    )),
};

/** Renders the messages and waits for their layout. */
export function drawMessages(side: 'ours' | 'theirs'): void {
  // `texts()` raises `round` before the side runs, so the event ids that `ours` builds from it are
  // new as well.
  draw(sides[side](texts()));
  // Reading `offsetHeight` forces the browser to do the layout now. 300 messages must be at least
  // 300 pixels high.
  if (document.body.offsetHeight < MESSAGES) throw new Error('nothing was drawn');
  // Unmounts the messages. Their keys are indexes, so React would otherwise update the old
  // elements in the next drawing instead of creating new ones.
  draw(null);
}
Object.assign(globalThis, { drawMessages });
