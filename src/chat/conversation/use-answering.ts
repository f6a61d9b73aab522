import { useLayoutEffect, useRef, useState } from 'react';
import type { ReplyTarget } from '../timeline/fold/types.ts';
import type { ConversationWriting } from './types.ts';
import { useSteady } from './use-steady.ts';

export interface AnsweringOptions {
  /** The conversation's id. A reply that was started in one isn't kept in the next. */
  readonly id: string | undefined;
  readonly initialReply: ReplyTarget | undefined;
  readonly send: ConversationWriting['send'];
  /** Called if the conversation is still open, just before the message appears in it. */
  readonly onSend: () => void;
  /** Called when the message has been handed over for sending. */
  readonly onSent: () => void;
}

/** Manages which message the composer replies to, and sends replies. */
export function useAnswering({ id, initialReply, onSend, onSent, ...writing }: AnsweringOptions) {
  const [answering, setAnswering] = useState({ id, replyTo: initialReply });
  const replyTo = answering.id === id ? answering.replyTo : undefined;
  // If sending fails, the text returns to the composer and still replies to the same message.
  const giveBack = (failed: ReplyTarget | undefined) =>
    setAnswering((current) => (current.id === id && !current.replyTo ? { id, replyTo: failed } : current));

  const openId = useRef(id);
  useLayoutEffect(() => {
    openId.current = id;
  });
  const send = useSteady((text: string, tags: string[][], answered: ReplyTarget | undefined): Promise<void> => {
    // A voice message may only be ready when another conversation is open.
    if (openId.current === id) onSend();
    return writing.send(text, tags, answered).then(onSent, (error: unknown) => {
      giveBack(answered);
      throw error;
    });
  }, id);
  return {
    replyTo,
    answer: (target: ReplyTarget) => setAnswering({ id, replyTo: target }),
    answerNothing: () => setAnswering({ id, replyTo: undefined }),
    send: async (text: string, tags: string[][]) => send?.(text, tags, replyTo),
  };
}
