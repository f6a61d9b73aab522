import { ChevronRight } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { cn } from '#src/shell/ui/cn.ts';
import { SettingsIcon, type SettingsTone } from '#src/shell/ui/settings/settings-icon.tsx';

export interface NavEntryProps extends Omit<ComponentProps<'button'>, 'title'> {
  /** For the list next to a pane. */
  readonly compact: boolean;
  readonly title: ReactNode;
  readonly summary?: ReactNode;
  readonly icon?: ReactNode;
  readonly tone?: SettingsTone;
  /** Replaces the icon. */
  readonly avatar?: ReactNode;
  readonly summaryClass?: string;
}

/** An entry of the list. Without `onClick` it only shows information. */
export function NavEntry({
  compact,
  title,
  summary,
  icon,
  tone,
  avatar,
  summaryClass,
  className,
  onClick,
  ...props
}: NavEntryProps) {
  const isShort = compact && !avatar;
  const classes = cn(
    'cut-sm group flex w-full min-w-0 items-center gap-2.5 px-2 text-start transition-colors',
    'aria-[current]:bg-primary/16',
    onClick && 'not-aria-[current]:hover:bg-wash',
    isShort ? 'min-h-9 py-0.5 touch:min-h-11' : 'min-h-13 py-1.5',
    className,
  );
  const content = (
    <>
      {avatar ?? <SettingsIcon icon={icon} tone={tone} className={compact ? 'size-7' : ''} />}
      <span className="min-w-0 flex-1">
        <span
          className={cn('block truncate', avatar ? 'font-semibold' : 'font-medium group-aria-[current]:font-semibold')}
        >
          {title}
        </span>
        {summary && !isShort && (
          <span
            className={cn(
              'text-muted-foreground group-aria-[current]:text-foreground',
              avatar ? 'block truncate' : 'line-clamp-2',
              summaryClass ?? 'text-sm',
            )}
          >
            {summary}
          </span>
        )}
      </span>
      {!compact && onClick && <ChevronRight aria-hidden className="size-3.5 stroke-2 text-muted-foreground" />}
    </>
  );
  if (!onClick) return <div className={classes}>{content}</div>;
  return (
    <button type="button" className={classes} onClick={onClick} {...props}>
      {content}
    </button>
  );
}
