import { CoverDepthContext, useCover } from '#src/shell/gestures/covers.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import type { TimelineMessage } from '../timeline/fold/types.ts';
import { ThreadPanelColumn } from '../timeline/panels/thread/thread-panel-column.tsx';
import type { ThreadPanelState } from '../timeline/panels/thread/use-thread-panel.ts';
import type { ConversationProps, ConversationThreads } from './types.ts';

const ThreadPanel = lazyPart(
  'page',
  async () => (await import('../timeline/panels/thread/thread-panel.tsx')).ThreadPanel,
);

export interface ConversationThreadProps extends ConversationProps {
  readonly thread: ThreadPanelState;
  readonly onRead: ConversationThreads['onRead'];
}

/** The open thread of a conversation. */
export function ConversationThread({ thread, onRead, ...props }: ConversationThreadProps) {
  const { insteadOfComposer, room, transport, writing } = props;
  const { lastThreadRoot: root, autoFocus, expanded, setExpanded, closeThread } = thread;
  const isOpen = thread.threadRoot !== undefined;
  const depth = useCover(thread.isCovering);
  const noteRead = (seen: readonly TimelineMessage[]) => {
    const newestSecs = Math.max(0, ...seen.map(({ created_at }) => created_at));
    if (root && newestSecs > 0) onRead(root.id, newestSecs);
  };
  return (
    <CoverDepthContext value={depth}>
      <ThreadPanelColumn open={isOpen} expanded={expanded}>
        {root && (
          <AskedPart onFailure={closeThread}>
            <ThreadPanel
              place={writing}
              root={root}
              transport={transport}
              canWrite={transport.canWrite && !insteadOfComposer}
              readOnlyNotice={insteadOfComposer}
              nestedReplies
              // oxlint-disable-next-line jsx-a11y/no-autofocus -- asked for by whoever wants to answer
              autoFocus={autoFocus}
              messageActions={props.messageActions}
              messageLook={props.messageLook}
              open={isOpen}
              permalink={room.kind === 'dm' ? room : { ...room, threadRoot: root.id }}
              onClose={closeThread}
              onExpandChange={setExpanded}
              onReadMessages={noteRead}
            />
          </AskedPart>
        )}
      </ThreadPanelColumn>
    </CoverDepthContext>
  );
}
