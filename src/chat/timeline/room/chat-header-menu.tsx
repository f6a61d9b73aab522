import { Ellipsis } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { DropdownMenuTrigger } from '#src/shell/ui/dropdown-menu.tsx';
import { IconButton } from '#src/shell/ui/icon-button.tsx';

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

/** For `onCloseAutoFocus` of that menu: the focus stays where a choice has put it, such as in the composer. */
export function keepFocusOnMenuClose(event: Event): void {
  const { activeElement, body } = document;
  if (activeElement && activeElement !== body) event.preventDefault();
}
