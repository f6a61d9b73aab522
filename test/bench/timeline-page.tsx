// Runs in a browser. Compares the app's lists with plain ones that render every row, and a busy channel with a quiet
// one.
import '#src/styles/styles.css';
import { memo, useEffect, useState, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import type { TimelineHandle, TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { MessageTimeline } from '#src/chat/timeline/list/message-timeline.tsx';
import { Listings, PlainListings } from './listings-scene.tsx';
import { keepProfiles, Members, PlainMembers } from './members-scene.tsx';

const MESSAGES = 10_000;
const SCROLL_FRAMES = 240;
const SCROLL_PX = 120;
const TYPING_FRAMES = 600;
/**
 * 50 messages a second.
 */
const ARRIVAL_MS = 20;
const LONGEST_FRAME_MS = 50;
const LATEST_MS = 100;
const WORDS = 'the pass over the coast was clear tonight and we caught nearly all of it before the clouds came'.split(
  ' ',
);

/**
 * The same number always gives the same message. Lengths range from 3 to 42 words: number 6 gives
 * 3 + 42 % 40 = 5. Four messages in a row share an author, and after 48 the authors repeat.
 */
function messageOf(number: number): TimelineMessage {
  const words = Array.from({ length: 3 + ((number * 7) % 40) }, (_, word) => WORDS[(number + word * 5) % WORDS.length]);
  return {
    id: String(number),
    pubkey: `person ${(number >> 2) % 12}`,
    created_at: 1_750_000_000 + number * 40,
    kind: 9,
    tags: [],
    content: words.join(' '),
  };
}
const messages = Array.from({ length: MESSAGES }, (_, number) => messageOf(number));

interface RowProps {
  readonly message: TimelineMessage;
  readonly continuation: boolean;
}

/** The least that every message renders. */
const Row = memo(function Row({ message, continuation }: RowProps) {
  // The same text in every row, so formatting times doesn't count.
  const time = <time className="num text-xs text-muted-foreground">21:14</time>;
  return (
    <article
      data-event-id={message.id}
      className="relative grid grid-cols-[2.25rem_minmax(0,1fr)] gap-x-3 py-0.5 pr-6 pl-4 text-base hover:bg-wash"
      style={{ marginTop: continuation ? 0 : '0.75rem' }}
    >
      {continuation ? time : <span className="mt-0.5 size-9 rounded-full bg-muted" />}
      <div className="min-w-0">
        {!continuation && (
          <div className="flex items-baseline gap-2">
            <button type="button" className="name">
              {message.pubkey}
            </button>
            {time}
          </div>
        )}
        <p className="max-w-176 wrap-anywhere">{message.content}</p>
      </div>
    </article>
  );
});
/**
 * Used by both the app's timeline and the plain page, so that they differ in the list and not in
 * the rows.
 */
const drawRow = (message: TimelineMessage, continuation: boolean) => (
  <Row message={message} continuation={continuation} />
);

/**
 * The number of the next message to arrive. The first 10,000 have the numbers 0 to 9,999.
 */
let count = MESSAGES;
/**
 * Set once `Timeline` is mounted; scenes without it never assign it.
 */
let arrive: (message: TimelineMessage) => void;
const handle: { current: TimelineHandle | null } = { current: null };

function Timeline() {
  const [shown, setShown] = useState<readonly TimelineMessage[]>(messages);
  useEffect(() => {
    // Appends to the latest state, because several messages can arrive in one tick, before React
    // renders.
    arrive = (message) => setShown((before) => [...before, message]);
  }, []);
  const transport = { messages: shown, isLoading: false, canWrite: true, canModerate: false };
  return <MessageTimeline transport={transport} renderMessage={drawRow} handleRef={handle} />;
}

/**
 * Keeps its text in its own state, so that a letter renders this field again and not the timeline
 * beside it.
 */
function Composer() {
  const [text, setText] = useState('');
  return <input aria-label="Message" value={text} onChange={(event) => setText(event.target.value)} />;
}

/**
 * Renders all 10,000 rows at once. The first has no predecessor and therefore shows its author.
 */
const PlainPage = () => (
  <section className="flex-1 overflow-auto">
    {messages.map((message, index) => (
      <div key={message.id}>{drawRow(message, messages[index - 1]?.pubkey === message.pubkey)}</div>
    ))}
  </section>
);

/**
 * Resolves to the timestamp that the browser passes to the callback, so differences are times
 * between frames.
 */
const nextFrame = () => new Promise<number>(requestAnimationFrame);

/** Returns the duration of the longest frame, in milliseconds. */
async function stepThroughFrames(count: number, step: (frame: number) => void): Promise<number> {
  let longestMs = 0;
  // Starts at a frame boundary, so that the first step is measured over a whole frame.
  let last = await nextFrame();
  for (let frame = 0; frame < count; frame++) {
    step(frame);
    const now = await nextFrame();
    longestMs = Math.max(longestMs, now - last);
    last = now;
  }
  return longestMs;
}

/** Scrolls up from the end, as fast as a user in a hurry. */
async function scroll(area: HTMLElement): Promise<number> {
  // Only the app's timeline sets the handle. In the other scenes it is null, and the next line
  // alone moves to the end.
  handle.current?.pinToBottom();
  area.scrollTop = area.scrollHeight;
  // Lets the jump to the end settle, so that its cost isn't part of the result.
  for (let frame = 0; frame < 10; frame++) await nextFrame();
  // 240 steps of 120 px cover up to 28,800 px.
  return stepThroughFrames(SCROLL_FRAMES, () => (area.scrollTop -= SCROLL_PX));
}

/** Scrolls down, so that cards appear which haven't been rendered yet. */
async function scrollDown(area: HTMLElement): Promise<number> {
  area.scrollTop = 0;
  for (let frame = 0; frame < 10; frame++) await nextFrame();
  return stepThroughFrames(SCROLL_FRAMES, () => (area.scrollTop += SCROLL_PX));
}

/** Types one letter per frame. Each must be in the field by the next frame. */
function type(): Promise<number> {
  const field = document.querySelector('input');
  // The first letter replaces the selected text of an earlier run, so the length starts at 1
  // again.
  field?.select();
  return stepThroughFrames(TYPING_FRAMES, (frame) => {
    // Frame 1 expects the one letter of frame 0, and so on. A page without a field fails here too.
    if (frame > 0 && field?.value.length !== frame) throw new Error('a letter is late');
    // Fires an input event as real typing does, so React's `onChange` runs.
    document.execCommand('insertText', false, 'a');
  });
}

async function typeInBusyRoom(area: HTMLElement): Promise<number> {
  const [first, start] = [count, performance.now()];
  const timer = setInterval(() => {
    // Goes by elapsed time and not by ticks. If the page blocks the timer until 100 ms have
    // passed, five messages arrive at once, so a slow page gets no lighter load.
    while (count < first + (performance.now() - start) / ARRIVAL_MS) arrive(messageOf(count++));
  }, ARRIVAL_MS);
  const longestMs = await type();
  clearInterval(timer);
  const end = performance.now();
  // The last message has to be in the document, which shows whether the list has kept up with the
  // arrivals.
  while (!area.querySelector(`[data-event-id="${count - 1}"]`)) await nextFrame();
  const lateMs = performance.now() - end;
  // One pixel of tolerance, because `scrollTop` can be a fraction while the two heights are
  // rounded.
  if (area.scrollHeight - area.clientHeight - area.scrollTop > 1) throw new Error('the view fell behind');
  // Lateness counts only above the limit: 130 ms late returns 130, but 60 ms late returns the
  // longest frame.
  return lateMs > LATEST_MS ? lateMs : longestMs;
}

export type TimelineScene =
  | 'scroll-timeline'
  | 'scroll-plain-page'
  | 'scroll-members'
  | 'scroll-plain-members'
  | 'scroll-listings'
  | 'scroll-plain-listings'
  | 'type-in-busy-room'
  | 'type-in-quiet-room';

/** Each returns its longest delay in milliseconds. */
const SCENES: Record<TimelineScene, (area: HTMLElement) => Promise<number>> = {
  'scroll-timeline': scroll,
  'scroll-plain-page': scroll,
  'scroll-members': scroll,
  'scroll-plain-members': scroll,
  'scroll-listings': scrollDown,
  'scroll-plain-listings': scrollDown,
  'type-in-busy-room': typeInBusyRoom,
  'type-in-quiet-room': type,
};

/**
 * The caller chooses the scene by the hash of the address, which is read once on load.
 */
const scene = location.hash.slice(1) as TimelineScene;
const isOurs = ['scroll-timeline', 'scroll-members', 'type-in-busy-room'].includes(scene);
/**
 * Rough runs in a row. One run of 50 ms or less sets it back to 0.
 */
let roughRuns = 0;

async function playScene(): Promise<void> {
  // Takes the first scroll area in the document, and looks it up anew for each run.
  const area = document.querySelector<HTMLElement>('.overflow-auto, .overflow-y-auto');
  if (!area) throw new Error('there is nothing to scroll');
  const longestMs = await SCENES[scene](area);
  roughRuns = longestMs > LONGEST_FRAME_MS ? roughRuns + 1 : 0;
  // A single slow run can be caused by other programs on the machine.
  if (isOurs && roughRuns === 3) throw new Error(`a frame took ${Math.round(longestMs)} ms`);
}

const PAGES: Partial<Record<TimelineScene, ReactNode>> = {
  'scroll-plain-page': <PlainPage />,
  'scroll-members': <Members />,
  'scroll-plain-members': <PlainMembers />,
  'scroll-listings': <Listings />,
  'scroll-plain-listings': <PlainListings />,
};
/**
 * The scroll scene of the timeline and both typing scenes have no entry, so they get the timeline
 * with the field.
 */
const page = PAGES[scene] ?? [<Timeline key="list" />, <Composer key="field" />];
// Has to finish before the members are rendered for the first time.
if (scene === 'scroll-members') await keepProfiles();
const root = createRoot(document.body.appendChild(document.createElement('div')));
root.render(<div className="flex h-dvh flex-col">{page}</div>);
// Gives the first render time to settle. `playScene` becomes visible only afterwards, so whoever
// waits for it doesn't measure the mounting.
for (let frame = 0; frame < 20; frame++) await nextFrame();
Object.assign(globalThis, { playScene });
