import { useState } from 'react';
import { parseChannelId, parseEventId } from '#src/core/contracts/ids.ts';
import { buildRoutePath, type TavrineRoute } from '#src/shell/routes/route-path.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import type { ReplyTarget, TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { messageChannelId } from '../topics/topic-moves.ts';
import type { OpenBranch } from './dialog-branch-view.tsx';
import { threadRootOf } from './dialog-flow.ts';
import type { FoldedDialog } from './fold-dialogs.ts';
import { dialogRefs } from './load-dialog.ts';
import { dialogRoute } from './use-dialog-links.ts';

/** Opens the thread that contains a message. The composer there replies to `answered`. */
export type OpenBranchAt = (message: TimelineMessage, answered?: ReplyTarget) => void;

/** The branch of a dialog that the URL names. */
export function useOpenBranch(route: TavrineRoute, dialog: Pick<FoldedDialog, 'anchors' | 'id' | 'messages'>) {
  const navigate = useNavigate();
  const [answered, setAnswered] = useState<ReplyTarget>();
  const place = dialogRoute(route.communityId, dialog.id);
  const source = parseChannelId(route.dialogSource);
  const rootId = parseEventId(route.threadRoot);
  const isOfDialog = dialogRefs(dialog).some((ref) => ref.source === source);
  const branch: OpenBranch | undefined =
    source && rootId && isOfDialog
      ? { source, rootId, permalink: { ...place, dialogSource: source, threadRoot: rootId }, answered }
      : undefined;
  const openBranch: OpenBranchAt = (message, target) => {
    const threadRoot = threadRootOf(message);
    const dialogSource = messageChannelId(message);
    if (!dialogSource) return;
    setAnswered(target);
    const messageId = message.id === threadRoot ? undefined : message.id;
    void navigate(buildRoutePath({ ...place, dialogSource, threadRoot, messageId }));
  };
  return {
    branch,
    openBranch,
    closeBranch: () => {
      setAnswered(undefined);
      void navigate(buildRoutePath(place));
    },
  };
}
