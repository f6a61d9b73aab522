'use no memo';

import { useContext, type ComponentProps, type ReactNode } from 'react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Link } from '../../routes/router.tsx';
import { cn } from '../cn.ts';
import { OnlyIconsContext } from './only-icons-context.ts';

const UNREAD = { id: 'serverRail.unreadMessages', defaultMessage: 'Unread messages' };

export interface ColumnRowProps extends Pick<ComponentProps<'a'>, 'onContextMenu' | 'onFocus' | 'onPointerEnter'> {
  readonly to: string;
  /** The channel's id, if the row is a channel that can be moved. */
  readonly 'data-channel'?: string;
  readonly icon: ReactNode;
  readonly name: ReactNode;
  /** Shown at the end of the row, after `mark`. */
  readonly children?: ReactNode;
  readonly isCurrent: boolean;
  readonly isUnread?: boolean;
  readonly isMuted?: boolean;
  /** Shown after the name. */
  readonly mark?: ReactNode;
  readonly onSelect: () => void;
}

/** An entry in the channel column. In a collapsed column only its icon is shown. */
export function ColumnRow(props: ColumnRowProps) {
  const { children, icon, isCurrent, isMuted = false, isUnread = false, mark, name, onSelect, ...link } = props;
  const { formatMessage } = useAppIntl();
  const isIcon = useContext(OnlyIconsContext);
  return (
    <Link
      {...link}
      data-tip={isIcon && typeof name === 'string' ? name : undefined}
      data-held-menu=""
      onFollow={onSelect}
      aria-current={isCurrent ? 'page' : undefined}
      className={cn(
        'cut-sm relative flex h-8 w-full items-center gap-2 px-2 transition-colors duration-120 select-none touch:h-11 touch:text-base',
        'sidebar:group-data-collapsed/column:mx-auto sidebar:group-data-collapsed/column:h-10 sidebar:group-data-collapsed/column:w-10 sidebar:group-data-collapsed/column:justify-center',
        isCurrent
          ? 'bg-primary/16 font-semibold text-foreground'
          : isUnread
            ? 'font-semibold text-foreground hover:bg-wash'
            : 'text-muted-foreground hover:bg-wash hover:text-foreground',
        isMuted && !isCurrent && 'opacity-60',
      )}
    >
      {icon}
      <span className={isIcon ? 'sr-only' : 'min-w-0 flex-1 truncate'}>{name}</span>
      {mark || (isUnread && <span className="sr-only">{formatMessage(UNREAD)}</span>)}
      {children}
    </Link>
  );
}
