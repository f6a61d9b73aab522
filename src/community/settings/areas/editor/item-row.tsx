import { Pencil } from 'lucide-react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { passFocusOn } from '#src/shell/ui/focus/pass-focus-on.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { ItemButtons, type ItemActions } from '../../item-buttons.tsx';
import { EDITOR_MESSAGES } from './editor-messages.ts';

interface ItemRowProps extends ItemActions {
  readonly name: string;
  readonly emoji?: string | undefined;
  /** Highlights items that contain others. */
  readonly isStrong?: boolean;
  readonly onEdit: () => void;
}

export function ItemRow({ emoji, isStrong = false, name, onEdit, ...buttons }: ItemRowProps) {
  const { formatMessage } = useAppIntl();
  return (
    <li
      ref={passFocusOn}
      aria-label={name}
      className="flex min-h-10 flex-wrap items-center justify-end border-b border-line last:border-b-0"
    >
      <button
        type="button"
        disabled={buttons.disabled}
        className={cn(
          'flex min-h-9 min-w-0 grow basis-40 items-center gap-2 rounded-sm text-start touch:min-h-11',
          isStrong && 'font-semibold',
        )}
        onClick={onEdit}
      >
        {emoji && <span aria-hidden>{emoji}</span>}
        <span className="min-w-0 wrap-anywhere">{name}</span>
      </button>
      <ItemButtons labels={EDITOR_MESSAGES} {...buttons}>
        <IconButton label={formatMessage(COMMON_MESSAGES.edit)} disabled={buttons.disabled} onClick={onEdit}>
          <Pencil className="size-4" />
        </IconButton>
      </ItemButtons>
    </li>
  );
}
