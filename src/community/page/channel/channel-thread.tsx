import { useReadState } from '#src/accounts/settings/read-state-context.ts';
import { tavrineThreadReadKey } from '#src/core/names/room-keys.ts';
import { useIsCoarsePointer } from '#src/shell/gestures/use-media-query.ts';
import type { TavrineRoute } from '#src/shell/routes/route-path.ts';
import { AskedPart } from '#src/shell/ui/asked-part.tsx';
import { lazyPart } from '#src/shell/ui/lazy-part.tsx';
import type { TimelineMessage, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { ThreadPanelColumn } from '#src/chat/timeline/panels/thread/thread-panel-column.tsx';
import type { ThreadPanelState } from '#src/chat/timeline/panels/thread/use-thread-panel.ts';
import { useCommunityPage } from '#src/community/sync/view/community-page.ts';

export const ThreadPanel = lazyPart(
  async () => (await import('#src/chat/timeline/panels/thread/thread-panel.tsx')).ThreadPanel,
);

export interface ChannelThreadProps {
  readonly thread: ThreadPanelState;
  /** The channel's address. */
  readonly room: TavrineRoute;
  readonly transport: TimelineTransport;
  readonly canWrite: boolean;
}

/** The open thread of a channel. */
export function ChannelThread({ thread, room, transport, canWrite }: ChannelThreadProps) {
  const { members } = useCommunityPage();
  const { markRead } = useReadState();
  const isTouch = useIsCoarsePointer();
  const { lastThreadRoot: root, autoFocus, expanded, setExpanded, closeThread } = thread;
  const isOpen = thread.threadRoot !== undefined;
  const noteRead = (seen: readonly TimelineMessage[]) => {
    const newestSecs = Math.max(0, ...seen.map(({ created_at }) => created_at));
    if (root && newestSecs > 0) markRead(tavrineThreadReadKey(root.id), newestSecs);
  };
  return (
    <ThreadPanelColumn open={isOpen} expanded={expanded}>
      {root && (
        <AskedPart onFailure={closeThread}>
          <ThreadPanel
            root={root}
            transport={transport}
            relayUrl="dm"
            groupId={room.channelId ?? ''}
            canWrite={canWrite}
            nestedReplies
            mentionPubkeys={members}
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- asked for by whoever wants to answer; a phone's keyboard would cover what there is to read
            autoFocus={autoFocus && !isTouch}
            open={isOpen}
            permalink={{ ...room, threadRoot: root.id }}
            onClose={closeThread}
            onExpandChange={setExpanded}
            onReadMessages={noteRead}
          />
        </AskedPart>
      )}
    </ThreadPanelColumn>
  );
}
