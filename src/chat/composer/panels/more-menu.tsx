import { Plus } from 'lucide-react';
import { useState } from 'react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#src/shell/ui/menus/dropdown-menu.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import type { AttachTile } from '../sheet/attach-tiles.tsx';

const LABEL = messageDescriptor({ id: 'chatComposer.moreOptions', defaultMessage: 'More options' });

export interface MoreMenuProps {
  /** The first action is separated from the others, and a double click triggers it directly. */
  readonly actions: readonly [AttachTile, ...AttachTile[]];
}

/** The menu of things to attach, for use with a mouse. */
export function MoreMenu({ actions }: MoreMenuProps) {
  const { formatMessage } = useAppIntl();
  const [isOpen, setOpen] = useState(false);
  const [first, ...others] = actions;
  const [shownIds, setShownIds] = useState<readonly string[]>([]);
  /** Actions that arrive while the menu is open would move the others under the pointer. They appear the next time. */
  const onOpenChange = (isOpening: boolean) => {
    if (isOpening) setShownIds(others.map(({ id }) => id));
    setOpen(isOpening);
  };
  const row = ({ active, disabled, icon, id, label, onSelect }: AttachTile) => (
    <DropdownMenuItem key={id} disabled={disabled} onSelect={onSelect} className={cn(active && 'font-semibold')}>
      {icon}
      {label}
    </DropdownMenuItem>
  );
  return (
    <DropdownMenu open={isOpen} onOpenChange={onOpenChange} modal={false}>
      <DropdownMenuTrigger asChild>
        <IconButton
          label={formatMessage(LABEL)}
          aria-pressed={others.some(({ active }) => active) || undefined}
          className="size-9 rounded-md"
          onDoubleClick={() => {
            setOpen(false);
            first.onSelect();
          }}
        >
          <Plus className={cn('size-5 transition-transform', isOpen && 'rotate-45')} />
        </IconButton>
      </DropdownMenuTrigger>
      <DropdownMenuContent
        side="top"
        align="start"
        sideOffset={8}
        className="w-52"
        // The chosen action may have moved the focus, for instance to the text box.
        onCloseAutoFocus={(event) => document.activeElement !== document.body && event.preventDefault()}
      >
        {row(first)}
        <DropdownMenuSeparator />
        {others.filter(({ id }) => shownIds.includes(id)).map(row)}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
