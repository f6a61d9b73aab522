import { useIsCoarsePointer } from '#src/shell/gestures/use-media-query.ts';
import type { AppRoute } from '#src/shell/routes/route-path.ts';
import { AskedPart } from '#src/shell/ui/asked-part.tsx';
import { lazyPart } from '#src/shell/ui/lazy-part.tsx';
import type { ChatPlace } from '../composer/types.ts';
import type { TimelineMessage, TimelineTransport } from '../timeline/fold/types.ts';
import { ThreadPanelColumn } from '../timeline/panels/thread/thread-panel-column.tsx';
import type { ThreadPanelState } from '../timeline/panels/thread/use-thread-panel.ts';
import type { ConversationThreads } from './types.ts';

export const ThreadPanel = lazyPart(
  'page',
  async () => (await import('../timeline/panels/thread/thread-panel.tsx')).ThreadPanel,
);

export interface ConversationThreadProps {
  readonly thread: ThreadPanelState;
  readonly room: AppRoute;
  readonly transport: TimelineTransport;
  readonly canWrite: boolean;
  readonly place: ChatPlace;
  readonly onRead: ConversationThreads['onRead'];
}

/** The open thread of a conversation. */
export function ConversationThread({ thread, room, transport, canWrite, place, onRead }: ConversationThreadProps) {
  const isTouch = useIsCoarsePointer();
  const { lastThreadRoot: root, autoFocus, expanded, setExpanded, closeThread } = thread;
  const isOpen = thread.threadRoot !== undefined;
  const noteRead = (seen: readonly TimelineMessage[]) => {
    const newestSecs = Math.max(0, ...seen.map(({ created_at }) => created_at));
    if (root && newestSecs > 0) onRead(root.id, newestSecs);
  };
  return (
    <ThreadPanelColumn open={isOpen} expanded={expanded}>
      {root && (
        <AskedPart onFailure={closeThread}>
          <ThreadPanel
            {...place}
            root={root}
            transport={transport}
            canWrite={canWrite}
            nestedReplies
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- asked for by whoever wants to answer; a phone's keyboard would cover what there is to read
            autoFocus={autoFocus && !isTouch}
            open={isOpen}
            permalink={room.kind === 'dm' ? room : { ...room, threadRoot: root.id }}
            onClose={closeThread}
            onExpandChange={setExpanded}
            onReadMessages={noteRead}
          />
        </AskedPart>
      )}
    </ThreadPanelColumn>
  );
}
