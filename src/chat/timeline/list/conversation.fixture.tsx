// A conversation for tests: numbered messages, simple rows, history that loads on request.
import { useState, type Ref } from 'react';
import type { TimelineHandle, TimelineMessage, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { EVENT_ID } from '../dom-attributes.ts';
import { MessageTimeline, type MessageTimelineProps } from './message-timeline.tsx';

/** Noon, in Unix seconds. */
export const NOON = new Date(2026, 4, 20, 12).getTime() / 1000;
const HEIGHT_PX = 600;

/** Higher numbers are newer. Three people take turns, one message a minute. */
export const messageOf = (number: number, fields: Partial<TimelineMessage> = {}): TimelineMessage => ({
  id: `m${number}`,
  pubkey: `person ${number % 3}`,
  created_at: NOON + number * 60,
  kind: 9,
  tags: [],
  content: `message ${number}`,
  ...fields,
});

export const messagesOf = (from: number, to: number): TimelineMessage[] =>
  Array.from({ length: to - from }, (_, index) => messageOf(from + index));

const transportOf = (
  messages: readonly TimelineMessage[],
  members: Partial<TimelineTransport> = {},
): TimelineTransport => ({ messages, isLoading: false, canWrite: true, canModerate: false, ...members });

export const drawRow = (message: TimelineMessage) => (
  <p {...{ [EVENT_ID]: message.id }} style={{ margin: 0, minHeight: 30 + (Number(message.id.slice(1)) % 4) * 20 }}>
    {message.content}
  </p>
);

interface Conversation {
  readonly messages: readonly TimelineMessage[];
  readonly members?: Partial<TimelineTransport>;
  readonly newDividerId?: string;
}

/** A timeline whose conversation the test can change. */
export function createTimeline(initial: Conversation, props: Partial<MessageTimelineProps> = {}) {
  let change: ((next: (current: Conversation) => Conversation) => void) | undefined;
  const handle: { current: TimelineHandle | null } = { current: null };
  function Chat() {
    const [{ messages, members, newDividerId }, setConversation] = useState(initial);
    change = setConversation;
    return (
      <div style={{ display: 'flex', height: HEIGHT_PX, width: 600 }}>
        <MessageTimeline
          transport={transportOf(messages, members)}
          renderMessage={drawRow}
          handleRef={handle as Ref<TimelineHandle>}
          newDividerId={newDividerId}
          {...props}
        />
      </div>
    );
  }
  return { Chat, handle, update: (next: (current: Conversation) => Conversation) => change?.(next) };
}
