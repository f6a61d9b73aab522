import { ArrowLeft, CalendarClock, Check } from 'lucide-react';
import { type KeyboardEvent, useState } from 'react';
import { nowMs } from '#src/core/clock.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useAndroidBack } from '../../gestures/back-stack.ts';
import { Button } from '../inputs/button.tsx';
import { IconButton } from '../inputs/icon-button.tsx';
import { Calendar } from './calendar.tsx';
import {
  atTime,
  HALF_HOUR_SLOTS,
  type PickerMode,
  slotLabel,
  type TimeSlot,
  toDateTimeValue,
  toDateValue,
} from './picker-values.ts';
import { formatPickerValue } from './picker-words.ts';

const MESSAGES = messageDescriptorMap({
  set: { id: 'dateTimePicker.set', defaultMessage: 'Set' },
  time: { id: 'dateTimePicker.time', defaultMessage: 'Time' },
});

const MORNING: TimeSlot = { h: 9, m: 0 };

export interface DateTimePickerPanelProps {
  readonly mode: PickerMode;
  readonly initial: Date | undefined;
  /** Called with the chosen value as text. */
  readonly onChange: (value: string) => void;
  readonly onClose: () => void;
}

/** Covers the whole dialog. The selection is applied however the panel is closed. */
export function DateTimePickerPanel({ initial, mode, onChange, onClose }: DateTimePickerPanelProps) {
  const intl = useAppIntl();
  const [pending, setPending] = useState(initial);
  const commit = (date = pending) => {
    if (date) onChange(mode === 'date' ? toDateValue(date) : toDateTimeValue(date));
    onClose();
  };
  useAndroidBack(
    () => {
      commit();
      return true;
    },
    true,
    'overlay',
  );
  const chooseDay = (day: Date) => {
    if (mode === 'date') commit(day);
    else setPending(atTime(day, pending ? { h: pending.getHours(), m: pending.getMinutes() } : MORNING));
  };
  const leaveByKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    commit();
  };
  return (
    // Takes the focus when pressed between its buttons, so that Escape still works.
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- Escape works wherever the focus is inside
    <div tabIndex={-1} className="absolute inset-0 z-10 bg-chrome outline-none" onKeyDown={leaveByKey}>
      {/* Sticky, because a dialog taller than the window may be scrolled. */}
      <div className="sticky top-0 grid grid-cols-[minmax(0,1fr)] gap-3 p-4">
        <div className="flex items-center gap-2">
          <IconButton label={intl.formatMessage(COMMON_MESSAGES.back)} onClick={() => commit()}>
            <ArrowLeft aria-hidden />
          </IconButton>
          <CalendarClock aria-hidden className="size-4 flex-none text-muted-foreground" />
          <span className="min-w-0 flex-1 leading-tight font-medium text-balance">
            {formatPickerValue(intl, pending, mode)}
          </span>
          <Button variant="primary" size="small" icon={<Check className="size-4" />} onClick={() => commit()}>
            {intl.formatMessage(MESSAGES.set)}
          </Button>
        </div>
        <div className="flex flex-wrap justify-center gap-x-4 gap-y-1 touch:gap-x-2">
          <Calendar
            mode="single"
            required
            selected={pending}
            defaultMonth={pending}
            onSelect={chooseDay}
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- the panel was asked for, and takes the dialog's place
            autoFocus
          />
          {mode === 'datetime' && (
            <TimeColumn pending={pending} onChoose={(slot) => setPending(atTime(pending ?? new Date(nowMs()), slot))} />
          )}
        </div>
      </div>
    </div>
  );
}

interface TimeColumnProps {
  readonly pending: Date | undefined;
  readonly onChoose: (slot: TimeSlot) => void;
}

/** Scrolls only the list, unlike `scrollIntoView`. */
function showInMiddle(slot: HTMLElement | null): void {
  const list = slot?.parentElement;
  if (list) list.scrollTop = slot.offsetTop - list.offsetTop - (list.clientHeight - slot.clientHeight) / 2;
}

function TimeColumn({ onChoose, pending }: TimeColumnProps) {
  const { formatMessage, locale } = useAppIntl();
  const [opened] = useState(pending);
  const isAt = (date: Date | undefined, { h, m }: TimeSlot) => date?.getHours() === h && date.getMinutes() === m;
  return (
    <div className="flex min-w-24 flex-col max-[28rem]:w-full">
      <h3 className="caps py-2 text-muted-foreground">{formatMessage(MESSAGES.time)}</h3>
      <div
        role="listbox"
        aria-label={formatMessage(MESSAGES.time)}
        className="grid max-h-56 overflow-y-auto pe-1 max-[28rem]:max-h-33 max-[28rem]:grid-cols-3"
      >
        {HALF_HOUR_SLOTS.map((slot) => (
          <button
            key={slotLabel(slot, locale)}
            ref={isAt(opened, slot) ? showInMiddle : undefined}
            type="button"
            role="option"
            aria-selected={isAt(pending, slot)}
            className="num h-8 rounded-md px-2 text-start hover:bg-wash-2 aria-selected:bg-primary aria-selected:text-primary-foreground touch:h-11"
            onClick={() => onChoose(slot)}
          >
            {slotLabel(slot, locale)}
          </button>
        ))}
      </div>
    </div>
  );
}
