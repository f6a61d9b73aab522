import { X } from 'lucide-react';
import { useRef, useState, type FormEvent, type ReactNode } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '../inputs/button.tsx';
import { cn } from '../cn.ts';
import { IconButton } from '../inputs/icon-button.tsx';
import { Input } from '../inputs/input.tsx';
import { SettingsRow } from './settings-row.tsx';
import { ErrorLine } from '../status/error-line.tsx';

export interface TextListRowsProps {
  readonly entries: readonly string[];
  readonly drawEntry?: (entry: string) => ReactNode;
  readonly removeLabel: (entry: string) => string;
  readonly onRemove: (entry: string) => void;
  /** Returns false if the text can't be added, which then stays in the field. */
  readonly onAdd: (text: string) => boolean;
  /** The accessible name of the field. */
  readonly addLabel: string;
  readonly placeholder: string;
  /** Use a monospace font, for addresses. */
  readonly isCode?: boolean;
  readonly disabled?: boolean;
  /** False if entries can't be removed, because the list has its minimum length. */
  readonly mayRemove?: boolean;
  /** Replaces the field when the list is full. */
  readonly full?: ReactNode;
  /** Why the text couldn't be added. */
  readonly error?: string | undefined;
  readonly onEdit?: () => void;
  /** Shown below the field. */
  readonly children?: ReactNode;
}

/** A list of words or addresses with one row each, and a field to add more. */
export function TextListRows({
  entries,
  drawEntry,
  removeLabel,
  onRemove,
  onAdd,
  addLabel,
  placeholder,
  isCode,
  disabled,
  mayRemove = true,
  full,
  error,
  onEdit,
  children,
}: TextListRowsProps) {
  const { formatMessage } = useAppIntl();
  const [text, setText] = useState('');
  const field = useRef<HTMLInputElement>(null);
  const add = (event: FormEvent) => {
    event.preventDefault();
    if (text.trim() && onAdd(text)) setText('');
  };
  return (
    <>
      {[...new Set(entries)].map((entry) => (
        <SettingsRow key={entry}>
          <div className="flex min-w-0 flex-1 items-center gap-3">
            {drawEntry?.(entry) ?? <span className="truncate">{entry}</span>}
          </div>
          <IconButton
            label={removeLabel(entry)}
            className="-me-1.5"
            disabled={disabled || !mayRemove}
            onClick={(event) => {
              onRemove(entry);
              // After removal by keyboard the button is gone, so the field gets the focus.
              if (event.detail === 0) field.current?.focus();
            }}
          >
            <X />
          </IconButton>
        </SettingsRow>
      ))}
      <SettingsRow>
        <div className="grid flex-1 gap-2">
          {full || (
            <form className="flex gap-2" onSubmit={add}>
              <Input
                disabled={disabled}
                ref={field}
                value={text}
                onChange={(event) => {
                  setText(event.currentTarget.value);
                  onEdit?.();
                }}
                aria-invalid={error !== undefined || undefined}
                placeholder={placeholder}
                aria-label={addLabel}
                autoComplete="off"
                autoCapitalize="none"
                autoCorrect="off"
                spellCheck={false}
                className={cn('min-w-0 flex-1 touch:h-11', isCode && 'font-mono md:text-sm')}
              />
              <Button type="submit" className="h-10 touch:h-11" disabled={disabled || !text.trim()}>
                {formatMessage(COMMON_MESSAGES.add)}
              </Button>
            </form>
          )}
          {error && <ErrorLine>{error}</ErrorLine>}
          {children}
        </div>
      </SettingsRow>
    </>
  );
}
