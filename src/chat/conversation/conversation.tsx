'use no memo';

import type { TimelineMessage } from '../timeline/fold/types.ts';
import { tombstoneRoot } from '../timeline/list/threads/tombstone.ts';
import { useThreadPanel } from '../timeline/panels/thread/use-thread-panel.ts';
import { TypingIndicator } from '../typing/typing-indicator.tsx';
import { ConversationColumn } from './conversation-column.tsx';
import { ConversationThread } from './conversation-thread.tsx';
import type { ConversationProps } from './types.ts';

const NOBODY_TYPING = <TypingIndicator pubkeys={[]} />;

/** Any kind of chat: messages, a composer and the open thread. */
export function Conversation({ threads, ...props }: ConversationProps) {
  const { allMessages, room, transport, typing = NOBODY_TYPING } = props;
  const { isLoading, messages } = transport;
  const thread = useThreadPanel({
    room: threads && room.kind !== 'dm' ? room : undefined,
    messages: withThreadRoot(allMessages ?? messages, isLoading ? undefined : threads?.rootId),
  });
  return (
    <div className="relative flex min-h-0 flex-1 overflow-clip">
      <ConversationColumn
        {...props}
        typing={typing}
        onOpenThread={threads && thread.onOpenThread}
        isCovered={thread.isCovering}
        className={thread.chatColumnClass}
      />
      {threads && <ConversationThread {...props} {...threads} thread={thread} />}
    </div>
  );
}

/** The root of a thread can be older than all loaded messages. */
const withThreadRoot = (messages: readonly TimelineMessage[], rootId: string | undefined) =>
  !rootId || messages.some(({ id }) => id === rootId) ? messages : [...messages, tombstoneRoot(rootId)];
