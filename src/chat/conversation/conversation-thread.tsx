import { CoverDepthContext, useCover } from '#src/shell/gestures/covers.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import type { TimelineMessage } from '../timeline/fold/types.ts';
import { useIsShown } from '../timeline/list/hidden/use-messages-to-show.ts';
import { ThreadPanelColumn } from '../timeline/panels/thread/thread-panel-column.tsx';
import type { ThreadPanelState } from '../timeline/panels/thread/use-thread-panel.ts';
import { readUntil } from './read-until.ts';
import type { ConversationProps, ConversationThreads } from './types.ts';

const ThreadPanel = lazyPart(
  'page',
  async () => (await import('../timeline/panels/thread/thread-panel.tsx')).ThreadPanel,
);

export interface ConversationThreadProps
  extends ConversationProps, Pick<ConversationThreads, 'overridesOf' | 'onRead' | 'titleOf'> {
  readonly thread: ThreadPanelState;
}

/** The open thread of a conversation. */
export function ConversationThread({ overridesOf, onRead, thread, titleOf, ...props }: ConversationThreadProps) {
  const { insteadOfComposer, room, transport, writing } = props;
  const { lastThreadRoot: root, autoFocus, expanded, setExpanded, closeThread } = thread;
  const isOpen = thread.threadRoot !== undefined;
  const overrides = root && overridesOf?.(root.id);
  const depth = useCover(thread.isCovering);
  const isShown = useIsShown();
  const noteRead = (seen: readonly TimelineMessage[]) => {
    const untilSecs = root ? readUntil(seen, transport.threadRepliesFor?.(root.id) ?? [], isShown) : 0;
    if (root && untilSecs > 0) onRead(root.id, untilSecs);
  };
  return (
    <CoverDepthContext value={depth}>
      <ThreadPanelColumn open={isOpen} expanded={expanded}>
        {root && (
          <AskedPart onFailure={closeThread}>
            <ThreadPanel
              place={writing}
              root={root}
              rootTitle={titleOf?.(root)}
              transport={transport}
              canWrite={transport.canWrite && !insteadOfComposer}
              readOnlyNotice={insteadOfComposer}
              nestedReplies
              // oxlint-disable-next-line jsx-a11y/no-autofocus -- asked for by whoever wants to answer
              autoFocus={autoFocus}
              messageActions={props.messageActions}
              messageExtras={props.messageExtras}
              open={isOpen}
              permalink={room.kind === 'dm' ? room : { ...room, threadRoot: root.id }}
              onClose={closeThread}
              onExpandChange={setExpanded}
              onReadMessages={overrides ? undefined : noteRead}
              {...overrides}
            />
          </AskedPart>
        )}
      </ThreadPanelColumn>
    </CoverDepthContext>
  );
}
