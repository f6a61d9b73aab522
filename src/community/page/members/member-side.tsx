'use no memo';

import { useIsDesktop } from '#src/shell/gestures/use-media-query.ts';
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { PaneResizeHandle } from '#src/shell/ui/panes/pane-resize-handle.tsx';
import { useMembersVisible } from '#src/chat/timeline/panels/members/use-members-visible.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';

const MemberColumn = lazyPart('page', async () => (await import('./member-column.tsx')).MemberColumn);

/**
 * Reserves its space from the first frame, so that nothing moves when the members have loaded. Hidden for the topics
 * pane, which needs the space.
 */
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
