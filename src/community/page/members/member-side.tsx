'use no memo';

import { useSetting } from '#src/core/config/use-setting.ts';
import { useIsCoarsePointer, useIsDesktop } from '#src/shell/gestures/use-media-query.ts';
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { PaneResizeHandle } from '#src/shell/ui/panes/pane-resize-handle.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';

const MemberColumn = lazyPart('page', async () => (await import('./member-column.tsx')).MemberColumn);

/** Whether the members stand beside the conversation. People with a mouse see them unless they have said no. */
export function useMembersVisible(): boolean {
  const isTouch = useIsCoarsePointer();
  return useSetting('memberListVisible') ?? !isTouch;
}

/** Its place is there from the first frame, so that nothing moves when the members come. Topics need the room themselves. */
export function MemberSide() {
  const isVisible = useMembersVisible();
  const { view } = useCommunityPage();
  if (!useIsDesktop() || !isVisible || view === 'topics') return null;
  return (
    <div className="relative flex w-(--member-list-w,16.5rem) flex-none flex-col border-s border-line bg-background">
      <PaneResizeHandle pane="member" />
      <LaterPart>
        <MemberColumn />
      </LaterPart>
    </div>
  );
}
