import { useLayoutEffect, useRef, useState } from 'react';
import type { ReplyTarget } from '../timeline/fold/types.ts';
import type { ConversationWriting } from './types.ts';
import { useSteady } from './use-steady.ts';

export interface AnsweringOptions {
  /** Of the conversation; what is answered in one is forgotten in the next. */
  readonly id: string | undefined;
  readonly initialReply: ReplyTarget | undefined;
  readonly send: ConversationWriting['send'];
  /** The message is about to stand in the conversation, which is still open. */
  readonly onSend: () => void;
  /** The message is on its way. */
  readonly onSent: () => void;
}

/** Which message the composer answers, and sending what it has written. */
export function useAnswering({ id, initialReply, onSend, onSent, ...writing }: AnsweringOptions) {
  const [answering, setAnswering] = useState({ id, replyTo: initialReply });
  const replyTo = answering.id === id ? answering.replyTo : undefined;
  // A message that failed comes back into the composer, and it still answers the same one.
  const giveBack = (failed: ReplyTarget | undefined) =>
    setAnswering((current) => (current.id === id && !current.replyTo ? { id, replyTo: failed } : current));

  const openId = useRef(id);
  useLayoutEffect(() => {
    openId.current = id;
  });
  const send = useSteady((text: string, tags: string[][], answered: ReplyTarget | undefined): Promise<void> => {
    // A voice message can be ready only when another conversation is open.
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
