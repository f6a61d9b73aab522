import { Copy, Maximize2 } from 'lucide-react';
import type { DragEvent, MouseEvent } from 'react';
import { canCopyImage } from '#src/core/media/can-copy-image.ts';
import { lazyModule } from '#src/core/waves.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { useChatImageMenu, type MenuAction } from '#src/media/menu/chat-image-menu.ts';
import { useLongPress } from '#src/media/menu/use-long-press.ts';

const loadCopying = lazyModule('page', () => import('./copy-content-image.ts'));

export const IMAGE_MESSAGES = messageDescriptorMap({
  open: { id: 'chatContent.openImage', defaultMessage: 'Open image' },
  copy: { id: 'chatContent.copyImage', defaultMessage: 'Copy image' },
});

/** For the element of a picture: a press opens it, and the message's menus get the picture's own entries. */
export function useImageActions(getSrc: () => Promise<string | undefined>, onOpen: () => void) {
  const menu = useChatImageMenu();
  const actions = (): MenuAction[] => [
    { id: 'img-open', label: translate(IMAGE_MESSAGES.open), icon: Maximize2, onSelect: onOpen },
    ...(canCopyImage()
      ? [{ id: 'img-copy', label: translate(IMAGE_MESSAGES.copy), icon: Copy, onSelect: () => void copy(getSrc) }]
      : []),
  ];
  const press = useLongPress(menu?.isTouch ? () => menu.openSheet(actions()) : undefined, { allowInteractive: true });
  return {
    ...press,
    onDragStart: (event: DragEvent) => event.preventDefault(),
    onClick(event: MouseEvent) {
      event.stopPropagation();
      onOpen();
    },
    onContextMenu(event: MouseEvent) {
      press.onContextMenu(event);
      if (menu?.isTouch) event.preventDefault();
      else menu?.stage(actions());
    },
  };
}

async function copy(getSrc: () => Promise<string | undefined>): Promise<void> {
  const { copyContentImage } = await loadCopying();
  await copyContentImage(getSrc);
}
