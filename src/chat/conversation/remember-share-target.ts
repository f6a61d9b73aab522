import type { Pubkey } from '#src/core/contracts/ids.ts';
import { lazyModule } from '#src/core/waves.ts';
import { buildRouteBasePath } from '#src/shell/routes/route-functions.ts';
import type { AppRoute } from '#src/shell/routes/route-path.ts';
import type { ConversationWriting } from './types.ts';

const loadShareTargets = lazyModule('page', () => import('#src/media/device/recent-share-targets.ts'));

/** Recent conversations come first in the phone's share sheet. */
export async function rememberShareTarget(
  self: Pubkey,
  room: AppRoute,
  shareAs: ConversationWriting['shareAs'],
): Promise<void> {
  const targets = await loadShareTargets().catch(() => undefined); // The message is sent regardless.
  targets?.recordShareSent(self, buildRouteBasePath(room), shareAs);
}
