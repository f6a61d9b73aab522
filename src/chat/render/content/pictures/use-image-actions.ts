'use no memo';

import type { DragEvent, MouseEvent } from 'react';
import { lazyModule } from '#src/core/waves.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useChatImageMenu, type MenuAction } from '#src/media/menu/chat-image-menu.ts';
import { useLongPress } from '#src/media/menu/use-long-press.ts';
import type { ImageOriginal } from './use-content-image-source.ts';

const loadMenu = lazyModule('page', () => import('./image-menu.ts'));

export const OPEN_IMAGE = messageDescriptor({ id: 'chatContent.openImage', defaultMessage: 'Open image' });

/** Handlers for an image's element: a press opens it, and the message's menus also show the image's actions. */
export function useImageActions(original: ImageOriginal, onOpen: () => void, onActivate = onOpen) {
  const menu = useChatImageMenu();
  const addTo = (show: (actions: readonly MenuAction[]) => void) =>
    void loadMenu().then(({ imageMenu }) => show(imageMenu(original, onOpen)));
  const press = useLongPress(menu?.isTouch ? () => addTo((actions) => menu.openSheet(actions)) : undefined, {
    allowInteractive: true,
  });
  return {
    ...press,
    onDragStart: (event: DragEvent) => event.preventDefault(),
    onClick(event: MouseEvent) {
      event.stopPropagation();
      onActivate();
    },
    onContextMenu(event: MouseEvent) {
      press.onContextMenu(event);
      if (menu?.isTouch) event.preventDefault();
      else if (menu) addTo((actions) => menu.stage(actions));
    },
  };
}
