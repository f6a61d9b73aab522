// The lines between messages. `Line` keeps the measures of all of them.
import { KeyRound } from 'lucide-react';
import { memo, type ComponentProps, type ReactNode } from 'react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { dayLabel } from './day-label.ts';
import { useToday } from './use-today.ts';

const MESSAGES = {
  newMessages: { id: 'messageTimeline.newMessages', defaultMessage: 'New messages' },
  new: { id: 'messageTimeline.new', defaultMessage: 'New' },
  rotated: { id: 'messageTimeline.keyRotated', defaultMessage: 'Key rotated' },
  rotatedLabel: {
    id: 'messageTimeline.keyRotatedLabel',
    defaultMessage: 'Key rotated. Earlier messages use a previous key',
  },
  rotatedTitle: {
    id: 'messageTimeline.keyRotatedTitle',
    defaultMessage: "The community's encryption key was rotated here. Messages above were sealed under a previous key.",
  },
};

/** A hairline on either side of what the line says. */
export const RULES = 'before:h-px before:flex-1 before:bg-line after:h-px after:flex-1 after:bg-line';

export const Line = ({ className, ...props }: ComponentProps<'div'>) => (
  <div
    className={cn(
      'mt-5 mr-6 mb-2 ml-4 flex items-center gap-3 text-xs font-medium text-muted-foreground touch:max-sidebar:mx-3',
      className,
    )}
    {...props}
  />
);

export interface DateDividerProps {
  /** Unix seconds. */
  readonly ts: number;
}

/** Readers hear the time of each message instead. */
export const DateDivider = memo(function DateDivider({ ts }: DateDividerProps) {
  return (
    <Line aria-hidden className={RULES}>
      <Day ts={ts} />
    </Line>
  );
});

export const NewMessagesDivider = () => <NewLine />;

/** A new day that begins unread needs one line, not two. */
export const NewDayDivider = memo(function NewDayDivider({ ts }: DateDividerProps) {
  return (
    <NewLine>
      <span aria-hidden className="px-1 text-muted-foreground">
        <Day ts={ts} />
      </span>
      <span className="h-px flex-1 bg-(--ink-destructive)" />
    </NewLine>
  );
});

function NewLine({ children }: { readonly children?: ReactNode }) {
  const { formatMessage } = useAppIntl();
  return (
    <Line
      role="separator"
      aria-label={formatMessage(MESSAGES.newMessages)}
      className="mb-0 gap-2 text-destructive before:h-px before:flex-1 before:bg-(--ink-destructive)"
    >
      {children}
      <span className="font-semibold">{formatMessage(MESSAGES.new)}</span>
    </Line>
  );
}

export function KeyRotatedDivider() {
  const { formatMessage } = useAppIntl();
  return (
    <Line role="separator" aria-label={formatMessage(MESSAGES.rotatedLabel)} className={RULES}>
      <span data-tip={formatMessage(MESSAGES.rotatedTitle)} className="flex items-center gap-1.5 text-warning">
        <KeyRound aria-hidden className="size-3.5 stroke-2" />
        {formatMessage(MESSAGES.rotated)}
      </span>
    </Line>
  );
}

function Day({ ts }: DateDividerProps) {
  return <span>{dayLabel(ts, useToday())}</span>;
}
