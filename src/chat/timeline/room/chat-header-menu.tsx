import { Ellipsis } from 'lucide-react';
import { useRef } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { DropdownMenuTrigger } from '#src/shell/ui/menus/dropdown-menu.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';

const MESSAGES = messageDescriptorMap({
  moreOptions: { id: 'chatHeader.moreOptions', defaultMessage: 'More options' },
});

/** The button that opens the menu of a conversation's header. Place it inside the `DropdownMenu`. */
export function ChatHeaderMenuTrigger() {
  const { formatMessage } = useAppIntl();
  return (
    <DropdownMenuTrigger asChild>
      <IconButton label={formatMessage(MESSAGES.moreOptions)} className="touch:size-11">
        <Ellipsis />
      </IconButton>
    </DropdownMenuTrigger>
  );
}

/** Controls where the focus goes when that menu closes. */
export function useMenuFocus() {
  const waiting = useRef<() => void>(undefined);
  return {
    /**
     * For menu items that move the focus, such as to a search field: runs `act` after the menu has closed, because an
     * open menu traps the focus.
     */
    afterClose: (act: () => void) => () => {
      waiting.current = act;
    },
    /**
     * For the menu's content. Doesn't take the focus away from an element that a menu item has focused, such as the
     * composer.
     */
    onCloseAutoFocus: (event: Event) => {
      const { activeElement, body } = document;
      const act = waiting.current;
      if (act || (activeElement && activeElement !== body)) event.preventDefault();
      waiting.current = undefined;
      act?.();
    },
  };
}
