import { useChatImageMenu } from './chat-image-menu.ts';
import { useLongPress } from './use-long-press.ts';

/** For a button that can be all there is of a message: a finger that stays on it opens the message's menu. */
export function useMessagePress() {
  const menu = useChatImageMenu();
  return useLongPress(menu?.isTouch ? () => menu.openSheet([]) : undefined, { allowInteractive: true });
}
