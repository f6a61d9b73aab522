// The entries that a right click on a link or on selected text adds to the message's menu.
import { Copy, Link } from 'lucide-react';
import type { MouseEvent } from 'react';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { lazyModule } from '#src/core/waves.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { MenuAction } from './chat-image-menu.ts';

const loadCopying = lazyModule('page', () => import('#src/shell/ui/toasts/copy-or-toast.ts'));

const MESSAGES = messageDescriptorMap({
  copyEmail: { id: 'chatImageMenuContext.copyEmail', defaultMessage: 'Copy email address' },
  copySelection: { id: 'chatImageMenuContext.copySelection', defaultMessage: 'Copy selection' },
});

const copy = async (text: string) => (await loadCopying()).copyOrToast(text);

/** The URL to copy, if it differs from the link's `href`. */
const COPY_URL = 'data-copy-url';
const COPIED_PROTOCOLS = ['http:', 'https:', 'mailto:'];

function linkCopyActions(target: EventTarget | null): MenuAction[] | undefined {
  const link = target instanceof Element ? target.closest(`a[href], [${COPY_URL}]`) : null;
  const url = link?.getAttribute(COPY_URL) ?? link?.getAttribute('href') ?? '';
  const protocol = parseUrl(url)?.protocol ?? '';
  if (!COPIED_PROTOCOLS.includes(protocol)) return undefined;
  const isMail = protocol === 'mailto:';
  return [
    {
      id: 'copy-link-target',
      label: translate(isMail ? MESSAGES.copyEmail : COMMON_MESSAGES.copyLink),
      icon: Link,
      onSelect: () => void copy(isMail ? url.slice('mailto:'.length) : url),
    },
  ];
}

/** Offered if the selection overlaps the element. Copies the whole selection. */
function selectionCopyActions(element: Element): MenuAction[] | undefined {
  const selection = element.ownerDocument.getSelection();
  if (!selection || selection.isCollapsed) return undefined;
  const ranges = Array.from({ length: selection.rangeCount }, (_, index) => selection.getRangeAt(index));
  const text = selection.toString();
  if (!text.trim() || !ranges.some((range) => range.intersectsNode(element))) return undefined;
  return [
    {
      id: 'copy-selection',
      label: translate(MESSAGES.copySelection),
      icon: Copy,
      onSelect: () => void copy(text),
    },
  ];
}

/** For a right click on `target` inside a message. */
export function contextCopyActions(target: EventTarget | null, container: Element): MenuAction[] | undefined {
  const actions = [...(selectionCopyActions(container) ?? []), ...(linkCopyActions(target) ?? [])];
  return actions.length > 0 ? actions : undefined;
}

/** For `onMouseDown`: a right click must not clear the selection that the menu can copy. */
export function keepSelectionOnRightClick(event: MouseEvent): void {
  const selection = document.getSelection();
  if (event.button === 2 && selection && !selection.isCollapsed) event.preventDefault();
}
