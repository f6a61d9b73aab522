import { useChatImageMenu } from './chat-image-menu.ts';
import { useLongPress } from './use-long-press.ts';

/** For a button that may fill a whole message: a long press opens the message's menu. */
export function useMessagePress() {
  const menu = useChatImageMenu();
  return useLongPress(menu?.isTouch ? () => menu.openSheet([]) : undefined, { allowInteractive: true });
}
