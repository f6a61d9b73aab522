import { SearchX } from 'lucide-react';
import type { ReactNode } from 'react';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buildRoutePath, type Nip29Route } from '#src/shell/routes/route-path.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { ScrollArea } from '#src/shell/ui/panes/scroll-area.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import type { ConversationProps } from '#src/chat/conversation/types.ts';
import { replyParentIdOf } from '#src/chat/timeline/fold/message-references.ts';
import type { TimelineMessage, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { DateDivider } from '#src/chat/timeline/list/dividers/dividers.tsx';
import { useMessagesToShow } from '#src/chat/timeline/list/hidden/use-messages-to-show.ts';
import { ChatMessage } from '#src/chat/timeline/message/chat-message.tsx';
import { ReplyParentPreview } from '#src/chat/timeline/message/reply-parent-preview.tsx';
import { JumpTo } from '#src/community/view/feed/jump-to.tsx';
import { planFeedRows } from '#src/community/view/feed/plan-feed-rows.ts';
import type { GroupSearch } from '../messages/use-group-search.ts';
import { threadAround } from '../model/thread-around.ts';

const MESSAGES = messageDescriptorMap({
  none: { id: 'groupChat.noResults', defaultMessage: 'No messages found' },
  results: { id: 'groupChat.resultCount', defaultMessage: '{count, plural, one {# result} other {# results}}' },
});

const NONE: readonly TimelineMessage[] = [];

export interface GroupFoundMessagesProps {
  readonly relayUrl: RelayUrl;
  readonly groupId: string;
  readonly search: GroupSearch;
  /** As typed. */
  readonly query: string;
  /** Provides the results' reactions, zaps and votes. */
  readonly transport: TimelineTransport;
  /** Renders results that need a component of their own, and returns `undefined` for all others. */
  readonly renderMessage?: ((message: TimelineMessage) => ReactNode) | undefined;
  /** Messages that a result may reply to. */
  readonly known?: readonly TimelineMessage[];
  readonly messageExtras?: ConversationProps['messageExtras'];
}

/** The search results of a group, oldest first. Each links to its place in the conversation. */
export function GroupFoundMessages(props: GroupFoundMessagesProps) {
  const { groupId, known = NONE, messageExtras, query, relayUrl, renderMessage, search, transport } = props;
  const { formatMessage } = useAppIntl();
  const navigate = useNavigate();
  const found = useMessagesToShow(search.results.toReversed());
  const byId = new Map([...known, ...search.results].map((message) => [message.id, message]));
  const count = formatMessage(MESSAGES.results, { count: found.length });
  const room: Nip29Route = { kind: 'nip29', relayUrl, groupId };
  const jump = (message: TimelineMessage) =>
    void navigate(buildRoutePath({ ...room, threadRoot: threadAround(message), messageId: message.id }));
  return (
    <ScrollArea aria-label={count} className="flex min-h-0 flex-1 flex-col py-3">
      {found.length === 0 ? (
        <EmptyState icon={search.isLoading ? <Spinner /> : <SearchX />}>
          {!search.isLoading && formatMessage(MESSAGES.none)}
        </EmptyState>
      ) : (
        <p role="status" className="caps px-4 swipes:px-3">
          {count}
        </p>
      )}
      {planFeedRows(found).map(({ message, startsDay }) => {
        const answeredId = replyParentIdOf(message);
        const answered = answeredId ? byId.get(answeredId) : undefined;
        return (
          <div key={message.id}>
            {startsDay && <DateDivider ts={message.created_at} />}
            {renderMessage?.(message) ?? (
              <JumpTo onJump={() => jump(message)}>
                <ChatMessage
                  {...messageExtras?.(message)}
                  event={message}
                  canWrite={transport.canWrite}
                  reactions={transport.reactionsFor?.(message.id)}
                  zaps={transport.zapsFor?.(message.id)}
                  poll={transport.pollFor?.(message.id)}
                  highlight={query.trim()}
                  permalink={room}
                  replyContext={
                    answeredId && (
                      <ReplyParentPreview
                        parentId={answeredId}
                        parent={answered}
                        onJump={() => jump(answered ?? message)}
                      />
                    )
                  }
                />
              </JumpTo>
            )}
          </div>
        );
      })}
    </ScrollArea>
  );
}
