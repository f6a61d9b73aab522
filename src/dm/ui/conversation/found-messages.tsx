import { SearchX } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import type { MessageExtras } from '#src/chat/conversation/types.ts';
import type { TimelineMessage, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { useMessagesToShow } from '#src/chat/timeline/list/hidden/use-messages-to-show.ts';
import { ChatMessage } from '#src/chat/timeline/message/chat-message.tsx';
import { JumpTo } from '#src/community/view/feed/jump-to.tsx';

const MESSAGES = messageDescriptorMap({
  noMatches: { id: 'dmsPage.search.noMatches', defaultMessage: 'No matching messages' },
  loadedOnly: {
    id: 'dmsPage.search.loadedOnly',
    defaultMessage: 'Only loaded messages are searched. Scroll up to load more.',
  },
  results: { id: 'dmsPage.search.results', defaultMessage: '{count, plural, one {# result} other {# results}}' },
});

export interface FoundMessagesProps {
  readonly transport: TimelineTransport;
  readonly encryptedIds: ReadonlySet<string>;
  readonly extrasOf: (
    message: TimelineMessage,
  ) => Pick<MessageExtras, 'knownCommands' | 'mentionHighlight' | 'nameBadge'>;
  /** As typed. */
  readonly query: string;
  readonly onJump: (id: string) => void;
}

/** The search results of a conversation, shown instead of all messages. */
export function FoundMessages({ encryptedIds, extrasOf, onJump, query, transport }: FoundMessagesProps) {
  const { formatMessage } = useAppIntl();
  const wanted = query.trim().toLocaleLowerCase();
  const found = useMessagesToShow(transport.messages).filter(
    ({ content, id }) => !encryptedIds.has(id) && content.toLocaleLowerCase().includes(wanted),
  );
  if (found.length === 0) {
    return (
      <div className="flex min-h-0 flex-1 overflow-y-auto">
        <EmptyState icon={<SearchX />}>
          <span className="block font-medium text-foreground">{formatMessage(MESSAGES.noMatches)}</span>
          {formatMessage(MESSAGES.loadedOnly)}
        </EmptyState>
      </div>
    );
  }
  return (
    <div className="min-h-0 flex-1 overflow-y-auto py-4">
      <p role="status" className="caps px-4 pb-2">
        {formatMessage(MESSAGES.results, { count: found.length })}
      </p>
      {found.map((message) => (
        <JumpTo key={message.id} onJump={() => onJump(message.id)}>
          <ChatMessage
            {...extrasOf(message)}
            event={message}
            rumor={transport.isRumor ? message : undefined}
            sendStatus={transport.sendStatusFor?.(message.id)}
            highlight={query}
          />
        </JumpTo>
      ))}
    </div>
  );
}
