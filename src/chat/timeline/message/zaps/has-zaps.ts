import { isIos } from '#src/core/config/platform.ts';
import type { MessageZaps } from '#src/chat/timeline/fold/types.ts';

/** Apple's App Store rules allow neither payments outside its own system nor showing their totals. */
export const hasZaps = (zaps: MessageZaps | undefined): zaps is MessageZaps =>
  !!zaps && zaps.tally.count > 0 && !isIos();
