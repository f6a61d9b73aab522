import { type ComponentProps, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { flushSync } from 'react-dom';
import { steadyMs } from '#src/core/clock.ts';
import { answerFrame, type SandboxHost } from './answer-frame.ts';
import { appOrigin } from './app-origin.ts';
import { keepKeyboard } from './keep-keyboard.ts';
import type { WebxdcRpcMessage } from './rpc.ts';

export interface SandboxFrameProps extends SandboxHost, Pick<ComponentProps<'iframe'>, 'title'> {
  /** The id of the app's origin. */
  readonly id: string;
  /**
   * Called when the frame keeps the page so busy, or takes the keyboard focus so often, that the page can't be used.
   */
  readonly onFlood: () => void;
}

const PERMISSIONS =
  'accelerometer; autoplay; encrypted-media; fullscreen; gamepad; gyroscope; keyboard-map; magnetometer; picture-in-picture; pointer-lock; screen-wake-lock; web-share; xr-spatial-tracking';
/**
 * No popups: an app could open other sites and leak what it knows in their addresses. No modal dialogs: a series of
 * them blocks the whole tab.
 */
const SANDBOX = 'allow-scripts allow-same-origin allow-forms allow-downloads allow-pointer-lock';

/** More than any app needs, and less than would slow down the page. */
const MAX_MESSAGES_A_SECOND = 10_000;
/**
 * Each message to the page counts as this many. A busy device can only receive a few thousand per second, so with a
 * lower weight the count would decrease faster than a flood increases it.
 */
const TAKEN_IN = 4;
/** Taking the keyboard focus from a user who is typing counts as this many messages. */
const TAKEN_KEYBOARD = 2_000;
/**
 * Each millisecond spent on reading and handling counts as this many messages, because a single one can take seconds.
 */
const WORKING_MS = 15;

/** Runs an untrusted app. All its files come from this page, and it can't reach anything else. */
export function SandboxFrame({ id, onFlood, title, ...host }: SandboxFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const sheet = useRef<HTMLDivElement>(null);
  const origin = appOrigin(id);
  const answer = useEffectEvent((data: unknown, post: (message: WebxdcRpcMessage) => void) =>
    // Changes during the work, such as a new user name, apply to the next message.
    answerFrame(data, origin, host, post),
  );
  const stop = useEffectEvent(onFlood);
  // A layout effect, because on a busy page the frame can send messages before other effects have run.
  useLayoutEffect(() => {
    let count = 0;
    let countedMs = steadyMs();
    let isCancelled = false;
    const countUp = (messages: number) => {
      if (isCancelled) return;
      const nowMs = steadyMs();
      const forgotten = ((nowMs - countedMs) / 1_000) * MAX_MESSAGES_A_SECOND;
      count = Math.max(0, count - forgotten) + messages;
      countedMs = nowMs;
      if (count <= MAX_MESSAGES_A_SECOND) return;
      end();
      // Rendered synchronously: a scheduled render would wait for all messages that the frame sends meanwhile.
      flushSync(stop);
    };
    const post = (message: WebxdcRpcMessage) => {
      countUp(weightOf(message));
      if (isCancelled) return;
      frame.current?.contentWindow?.postMessage(message, origin);
    };
    const take = (event: MessageEvent) => {
      if (event.origin !== origin || !event.source || event.source !== frame.current?.contentWindow) return;
      const startMs = steadyMs();
      const data: unknown = event.data;
      const readMs = steadyMs();
      countUp(TAKEN_IN + (readMs - startMs) * WORKING_MS);
      if (isCancelled) return;
      void answer(data, post);
      countUp((steadyMs() - readMs) * WORKING_MS);
    };
    window.addEventListener('message', take);
    const release = keepKeyboard(frame.current!, sheet.current!, () => countUp(TAKEN_KEYBOARD));
    const end = () => {
      isCancelled = true;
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

/** The response to a short request can contain all updates. */
const weightOf = (message: WebxdcRpcMessage): number =>
  'result' in message && Array.isArray(message.result) ? message.result.length : 1;
