import { isIos } from '#src/core/config/platform.ts';
import type { MessageZaps } from '#src/chat/timeline/fold/types.ts';

/** Apple's store allows no payments beside its own, and no sums of them. */
export const hasZaps = (zaps: MessageZaps | undefined): zaps is MessageZaps =>
  !!zaps && zaps.tally.count > 0 && !isIos();
