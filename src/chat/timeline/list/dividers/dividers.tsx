'use no memo';

// The dividers between messages. `Line` has the layout that all of them share.
import { memo, type ComponentProps, type ReactNode } from 'react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { dayLabel } from './day-label.ts';
import { useToday } from './use-today.ts';

const MESSAGES = {
  newMessages: { id: 'messageTimeline.newMessages', defaultMessage: 'New messages' },
  new: { id: 'messageTimeline.new', defaultMessage: 'New' },
};

/** A thin line on either side of the text. */
export const RULES = 'before:h-px before:flex-1 before:bg-line after:h-px after:flex-1 after:bg-line';

export const Line = ({ className, ...props }: ComponentProps<'div'>) => (
  <div
    className={cn(
      'mt-5 mr-6 mb-2 ml-4 flex items-center gap-3 text-xs font-medium text-muted-foreground swipes:mx-3',
      className,
    )}
    {...props}
  />
);

export interface DateDividerProps {
  /** Unix seconds. */
  readonly ts: number;
}

/** Hidden from screen readers, which read the time of each message instead. */
export const DateDivider = memo(function DateDivider({ ts }: DateDividerProps) {
  return (
    <Line aria-hidden className={RULES}>
      <Day ts={ts} />
    </Line>
  );
});

export const NewMessagesDivider = () => <NewLine />;

/** Combines the date and the "new" divider where a day begins with unread messages. */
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
      className="gap-2! text-destructive! before:h-px before:flex-1 before:bg-(--ink-destructive)"
    >
      {children}
      <span className="font-semibold">{formatMessage(MESSAGES.new)}</span>
    </Line>
  );
}

function Day({ ts }: DateDividerProps) {
  return <span>{dayLabel(ts, useToday())}</span>;
}
