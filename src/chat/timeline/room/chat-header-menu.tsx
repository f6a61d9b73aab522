import { Ellipsis } from 'lucide-react';
import { useRef } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { DropdownMenuTrigger } from '#src/shell/ui/menus/dropdown-menu.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';

const MESSAGES = messageDescriptorMap({
  moreOptions: { id: 'chatHeader.moreOptions', defaultMessage: 'More options' },
});

/** Opens the menu of a conversation's header, inside whose `DropdownMenu` it stands. */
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

/** Where the focus goes from that menu. */
export function useMenuFocus() {
  const waiting = useRef<() => void>(undefined);
  return {
    /** For a choice that moves the focus, such as to a search: the menu holds it until it has closed. */
    afterClose: (act: () => void) => () => {
      waiting.current = act;
    },
    /** For the menu's content. What a choice has put the focus on, such as the composer, keeps it. */
    onCloseAutoFocus: (event: Event) => {
      const { activeElement, body } = document;
      const act = waiting.current;
      if (act || (activeElement && activeElement !== body)) event.preventDefault();
      waiting.current = undefined;
      act?.();
    },
  };
}
