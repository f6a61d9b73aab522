import { ChevronLeft, ChevronRight } from 'lucide-react';
import { DayPicker, type DayPickerProps, type MonthCaptionProps, useDayPicker } from 'react-day-picker';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '../inputs/icon-button.tsx';
import { pickerLocaleFor } from './picker-words.ts';

const MESSAGES = messageDescriptorMap({
  previousMonth: { id: 'calendar.previousMonth', defaultMessage: 'Previous month' },
  nextMonth: { id: 'calendar.nextMonth', defaultMessage: 'Next month' },
});

const DAY = 'size-8 touch:size-11 p-0 text-center';
const CLASS_NAMES: DayPickerProps['classNames'] = {
  root: 'w-fit',
  month_grid: 'num border-collapse',
  weekday: 'h-8 text-xs font-normal text-muted-foreground',
  day: DAY,
  day_button:
    'grid size-full place-items-center rounded-md hover:bg-wash-2 in-aria-selected:bg-primary in-aria-selected:text-primary-foreground',
  outside: 'text-muted-foreground',
  today: 'font-semibold [&:not([aria-selected])>button]:ring-1 [&:not([aria-selected])>button]:ring-line',
};

/** A calendar of one month including adjacent days. Takes the props of the library's `DayPicker`. */
export function Calendar({ classNames, components, ...props }: DayPickerProps) {
  return (
    <DayPicker
      showOutsideDays
      hideNavigation
      locale={pickerLocaleFor(useAppIntl().locale)}
      classNames={{ ...CLASS_NAMES, ...classNames }}
      components={{ MonthCaption: CalendarMonthCaption, ...components }}
      {...props}
    />
  );
}
Calendar.displayName = 'Calendar';

/** The month's name between buttons for the previous and next month. */
function CalendarMonthCaption({ calendarMonth }: MonthCaptionProps) {
  const { formatMessage, locale } = useAppIntl();
  const { goToMonth, nextMonth, previousMonth } = useDayPicker();
  const title = calendarMonth.date.toLocaleDateString(locale, { month: 'long', year: 'numeric' });
  const goTo = (month: Date | undefined) => ({ disabled: !month, onClick: () => month && goToMonth(month) });
  return (
    <div className="flex items-center justify-between">
      <IconButton label={formatMessage(MESSAGES.previousMonth)} {...goTo(previousMonth)}>
        <ChevronLeft aria-hidden className="rtl:rotate-180" />
      </IconButton>
      <span role="status" className="font-semibold">
        {title}
      </span>
      <IconButton label={formatMessage(MESSAGES.nextMonth)} {...goTo(nextMonth)}>
        <ChevronRight aria-hidden className="rtl:rotate-180" />
      </IconButton>
    </div>
  );
}
