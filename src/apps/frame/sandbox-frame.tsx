import { type ComponentProps, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { flushSync } from 'react-dom';
import { steadyMs } from '#src/core/clock.ts';
import { answerFrame, type SandboxHost } from './answer-frame.ts';
import { appOrigin } from './app-origin.ts';
import { keepKeyboard } from './keep-keyboard.ts';
import type { WebxdcRpcMessage } from './rpc.ts';

export interface SandboxFrameProps extends SandboxHost, Pick<ComponentProps<'iframe'>, 'title'> {
  /** Of the app's origin. */
  readonly id: string;
  /** The frame keeps the page so busy, or the keyboard so often, that nothing else could be done. */
  readonly onFlood: () => void;
}

const PERMISSIONS =
  'accelerometer; autoplay; encrypted-media; fullscreen; gamepad; gyroscope; keyboard-map; magnetometer; picture-in-picture; pointer-lock; screen-wake-lock; web-share; xr-spatial-tracking';
/**
 * No windows: an app could tell other sites with their addresses what it knows. And no dialogs: one after the other,
 * they lock the whole tab.
 */
const SANDBOX = 'allow-scripts allow-same-origin allow-forms allow-downloads allow-pointer-lock';

/** More than any app has to say, and less than what holds up a page. */
const MAX_MESSAGES_A_SECOND = 10_000;
/**
 * A message to the page counts as so many. A busy device takes in few thousand a second, and what is forgotten sooner than
 * it is counted never ends a flood.
 */
const TAKEN_IN = 4;
/** Taking the keyboard from somebody who writes counts as so many. */
const TAKEN_KEYBOARD = 2_000;
/** And so does a millisecond of reading and handling: a single message can take seconds. */
const WORKING_MS = 15;

/** Holds a stranger's program. What it loads comes from here, and it reaches nothing else. */
export function SandboxFrame({ id, onFlood, title, ...host }: SandboxFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const sheet = useRef<HTMLDivElement>(null);
  const origin = appOrigin(id);
  const answer = useEffectEvent((data: unknown, post: (message: WebxdcRpcMessage) => void) =>
    // Whatever changes until the work is done, such as the name of the person, holds for the next message.
    answerFrame(data, origin, host, post),
  );
  const stop = useEffectEvent(onFlood);
  // In time: on a busy page the frame can speak before other effects have run.
  useLayoutEffect(() => {
    let count = 0;
    let countedMs = steadyMs();
    let isOver = false;
    const countUp = (messages: number) => {
      if (isOver) return;
      const nowMs = steadyMs();
      const forgotten = ((nowMs - countedMs) / 1_000) * MAX_MESSAGES_A_SECOND;
      count = Math.max(0, count - forgotten) + messages;
      countedMs = nowMs;
      if (count <= MAX_MESSAGES_A_SECOND) return;
      end();
      // At once: a drawing that waits for its turn waits for all messages that the frame sends meanwhile.
      flushSync(stop);
    };
    const post = (message: WebxdcRpcMessage) => {
      countUp(weightOf(message));
      if (isOver) return;
      frame.current?.contentWindow?.postMessage(message, origin);
    };
    const take = (event: MessageEvent) => {
      if (event.origin !== origin || !event.source || event.source !== frame.current?.contentWindow) return;
      const startMs = steadyMs();
      const data: unknown = event.data;
      const readMs = steadyMs();
      countUp(TAKEN_IN + (readMs - startMs) * WORKING_MS);
      if (isOver) return;
      void answer(data, post);
      countUp((steadyMs() - readMs) * WORKING_MS);
    };
    window.addEventListener('message', take);
    const release = keepKeyboard(frame.current!, sheet.current!, () => countUp(TAKEN_KEYBOARD));
    const end = () => {
      isOver = true;
      window.removeEventListener('message', take);
      release();
    };
    return end;
  }, [origin]);
  return (
    <div className="relative size-full">
      <iframe
        ref={frame}
        src={`${origin}/`}
        title={title}
        className="size-full"
        allow={PERMISSIONS}
        sandbox={SANDBOX}
      />
      <div ref={sheet} hidden className="absolute inset-0" />
    </div>
  );
}

/** A short question can have all updates as its answer. */
const weightOf = (message: WebxdcRpcMessage): number =>
  'result' in message && Array.isArray(message.result) ? message.result.length : 1;
