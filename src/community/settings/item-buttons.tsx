import { ArrowDown, ArrowUp, Trash2 } from 'lucide-react';
import type { ReactNode } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';

/** An item's position among those that it can be swapped with. */
export interface ItemPosition {
  readonly index: number;
  readonly count: number;
}

export interface ItemActions {
  readonly position: ItemPosition;
  readonly disabled: boolean;
  readonly onMove: (step: -1 | 1) => void;
  readonly onDelete: () => void;
}

interface ItemButtonsProps extends ItemActions {
  readonly labels: { readonly moveUp: MessageDescriptor; readonly moveDown: MessageDescriptor };
  /** Disables deleting the only remaining item. */
  readonly keepsLast?: boolean;
  readonly children?: ReactNode;
}

/** Buttons to move and delete an item of a list. */
export function ItemButtons(props: ItemButtonsProps) {
  const { children, disabled, keepsLast = false, labels, onDelete, onMove, position } = props;
  const { formatMessage } = useAppIntl();
  const { count, index } = position;
  return (
    <div className="flex flex-none">
      <IconButton
        label={formatMessage(labels.moveUp)}
        disabled={disabled}
        // `aria-disabled` keeps the focus on the button when the item reaches the end.
        aria-disabled={index === 0}
        onClick={() => index > 0 && onMove(-1)}
      >
        <ArrowUp className="size-4" />
      </IconButton>
      <IconButton
        label={formatMessage(labels.moveDown)}
        disabled={disabled}
        aria-disabled={index === count - 1}
        onClick={() => index < count - 1 && onMove(1)}
      >
        <ArrowDown className="size-4" />
      </IconButton>
      {children}
      <IconButton
        label={formatMessage(COMMON_MESSAGES.delete)}
        disabled={disabled || (keepsLast && count === 1)}
        onClick={onDelete}
      >
        <Trash2 className="size-4" />
      </IconButton>
    </div>
  );
}
