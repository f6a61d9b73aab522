import { setPendingShare } from '#src/shell/launch/pending-share.ts';
import type { RouteState } from '#src/shell/routes/overlays.ts';
import { buildRoutePath, type AppRoute } from '#src/shell/routes/route-path.ts';
import type { NavigateFunction } from '#src/shell/routes/router.tsx';
import { mediaTagsForContent } from '../composer/forwarded-media.ts';
import type { TimelineMessage } from '../timeline/fold/types.ts';

/** Opens the page to choose a conversation. Doesn't pass on the author, conversation or time of the message. */
export function forwardMessage(message: TimelineMessage, from: AppRoute, navigate: NavigateFunction): void {
  setPendingShare({ text: message.content, files: [], tags: mediaTagsForContent(message) });
  const state: RouteState = { forwardFrom: buildRoutePath(from) };
  void navigate('/share', { state });
}
