import { Calendar as CalendarIcon, CalendarClock } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '../cn.ts';
import { DateTimePickerPanel } from './date-time-picker-panel.tsx';
import { parsePickerValue, type PickerMode } from './picker-values.ts';
import { formatPickerValue } from './picker-words.ts';

export interface DateTimeFieldProps {
  readonly mode: PickerMode;
  /** In the format of `toDateValue` or `toDateTimeValue`; empty if there is none. */
  readonly value: string;
  readonly onChange: (value: string) => void;
  /** Called because the panel covers the dialog, whose layout may have to change. */
  readonly onOpenChange?: (open: boolean) => void;
  readonly id?: string;
}

/** A date field inside a dialog. Its panel covers the dialog. */
export function DateTimeField({ id, mode, onChange, onOpenChange, value }: DateTimeFieldProps) {
  const intl = useAppIntl();
  const button = useRef<HTMLButtonElement>(null);
  const [dialog, setDialog] = useState<Element>();
  const date = parsePickerValue(value);
  const Icon = mode === 'datetime' ? CalendarClock : CalendarIcon;
  useEffect(() => {
    if (!dialog) return undefined;
    const field = button.current;
    return () => field?.focus();
  }, [dialog]);
  const open = (field: HTMLElement) => {
    setDialog(field.closest('.dialog-panel') ?? document.body);
    onOpenChange?.(true);
  };
  return (
    <>
      <button
        ref={button}
        type="button"
        id={id}
        aria-haspopup="dialog"
        className={cn('field gap-2 px-3 text-start', !date && 'text-muted-foreground')}
        onClick={(event) => open(event.currentTarget)}
      >
        <Icon aria-hidden className="size-4 flex-none text-muted-foreground" />
        <span className="truncate">{formatPickerValue(intl, date, mode)}</span>
      </button>
      {dialog &&
        createPortal(
          <DateTimePickerPanel
            {...{ mode, onChange }}
            initial={date}
            onClose={() => {
              setDialog(undefined);
              onOpenChange?.(false);
            }}
          />,
          dialog,
        )}
    </>
  );
}
