import { ArrowDown } from 'lucide-react';
import { useEffect, useEffectEvent, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsCovered } from '#src/shell/gestures/covers.ts';
import { ScrollArea } from '#src/shell/ui/panes/scroll-area.tsx';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { ConversationList } from '../../../conversation/conversation-column.tsx';
import { FloatingButton } from '../../list/jump-buttons.tsx';
import { focusRow, rowsOf } from '../../message/row/row-focus.ts';
import { ThreadRows, type ThreadRowsProps } from './thread-rows.tsx';
import { ThreadScroller } from './thread-scroller.ts';
import { watchVisibleMessages } from './watch-visible-messages.ts';

const JUMP_TO_LATEST = messageDescriptor({ id: 'threadPanel.jumpToLatest', defaultMessage: 'Jump to latest' });

export interface ThreadListProps extends ConversationList, ThreadRowsProps {
  readonly title: string;
  /** False while the thread slides out. */
  readonly open: boolean;
  /** Without a composer, the list takes the focus. */
  readonly takesFocus: boolean;
  /** The latest reply, even if it is collapsed. */
  readonly newest: TimelineMessage | undefined;
  /** Shows the reply if it is collapsed. Returns false if it isn't. */
  readonly unfold?: ((id: string) => boolean) | undefined;
  /** Called with the messages in view. If set, new replies don't scroll the list. */
  readonly onReadMessages?: ((messages: readonly TimelineMessage[]) => void) | undefined;
}

/** The messages of a thread. All of them are rendered. */
export function ThreadList(props: ThreadListProps) {
  const { handle, newest, onReadMessages, open, takesFocus, title, unfold, ...rows } = props;
  const { formatMessage } = useAppIntl();
  const { isLoading, replies, root } = rows;
  const { area, canJump, scroller } = useThreadScroller(
    replies.length,
    newest,
    isLoading,
    onReadMessages !== undefined,
  );
  useEffect(() => {
    if (takesFocus) area.current?.focus({ preventScroll: true });
  }, [area, takesFocus]);
  useImperativeHandle(handle, () => ({
    maintainBottom: scroller.maintainBottom,
    pinToBottom: scroller.pinToBottom,
    scrollToMessage: (id) => scroller.scrollToMessage(id) || (unfold?.(id) === true && scroller.awaitMessage(id)),
  }));
  useReadReports(area, [root, ...replies], open && !isLoading, onReadMessages);
  return (
    <div className="relative flex min-h-0 flex-1 flex-col">
      <ScrollArea ref={area} aria-label={title} className="flex-1 [overflow-anchor:none]">
        <div className="flow-root pb-4">
          <ThreadRows {...rows} />
        </div>
      </ScrollArea>
      {canJump && (
        <FloatingButton
          className="bottom-3"
          icon={<ArrowDown aria-hidden className="size-4" />}
          onClick={() => {
            scroller.pinToBottom();
            if (area.current) focusRow(rowsOf(area.current).at(-1));
          }}
        >
          {formatMessage(JUMP_TO_LATEST)}
        </FloatingButton>
      )}
    </div>
  );
}

function useThreadScroller(
  replyCount: number,
  newest: TimelineMessage | undefined,
  isLoading: boolean,
  keepsPlace: boolean,
) {
  const area = useRef<HTMLElement>(null);
  const [canJump, setCanJump] = useState(false);
  const [scroller] = useState(() => new ThreadScroller(setCanJump));
  useLayoutEffect(() => (area.current ? scroller.attach(area.current) : undefined), [scroller]);
  const follow = useEffectEvent(() => scroller.followReplies(newest, keepsPlace));
  useLayoutEffect(() => {
    if (!isLoading) follow();
  }, [replyCount, isLoading]);
  return { area, canJump, scroller };
}

function useReadReports(
  area: Readonly<{ current: HTMLElement | null }>,
  messages: readonly TimelineMessage[],
  isShown: boolean,
  onReadMessages: ThreadListProps['onReadMessages'],
): void {
  const isCovered = useIsCovered();
  const isReading = onReadMessages !== undefined && isShown && !isCovered;
  const report = useEffectEvent((seen: ReadonlySet<string>) =>
    onReadMessages?.(messages.filter(({ id }) => seen.has(id))),
  );
  useEffect(
    () => (isReading && area.current ? watchVisibleMessages(area.current, (seen) => report(seen)) : undefined),
    [area, isReading],
  );
}
