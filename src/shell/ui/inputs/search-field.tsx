import { Search, X } from 'lucide-react';
import { useRef, type ComponentProps, type KeyboardEvent } from 'react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '../cn.ts';
import { IconButton } from './icon-button.tsx';
import { Spinner } from '../status/spinner.tsx';

const CLEAR = { id: 'searchField.clear', defaultMessage: 'Clear search' };

export interface SearchFieldProps extends Omit<ComponentProps<'input'>, 'value' | 'onChange'> {
  readonly value: string;
  readonly onChange: (text: string) => void;
  /** Also the accessible name. */
  readonly placeholder: string;
  /** A short hint at the end, such as a keyboard shortcut. */
  readonly hint?: string;
  readonly busy?: boolean;
}

/** Escape clears the field first. If it is empty, Escape closes whatever surrounds it. */
export function SearchField({
  value,
  onChange,
  placeholder,
  hint,
  busy,
  className,
  onKeyDown,
  ...props
}: SearchFieldProps) {
  const { formatMessage } = useAppIntl();
  const box = useRef<HTMLDivElement>(null);
  const clearOnEscape = (event: KeyboardEvent<HTMLInputElement>) => {
    onKeyDown?.(event);
    if (event.key !== 'Escape' || event.defaultPrevented || !value) return;
    event.preventDefault();
    event.stopPropagation();
    onChange('');
  };
  const clear = () => {
    onChange('');
    box.current?.querySelector('input')?.focus();
  };
  return (
    <div ref={box} className={cn('field search-field', className)}>
      <Search aria-hidden className="size-4" />
      <input
        type="search"
        {...props}
        {...{ value, placeholder }}
        aria-label={placeholder}
        onChange={(event) => onChange(event.currentTarget.value)}
        onKeyDown={clearOnEscape}
      />
      {busy && <Spinner className="me-2 size-4" />}
      {!busy && value && (
        <IconButton label={formatMessage(CLEAR)} className="size-7 rounded-full" onClick={clear}>
          <X className="size-4" />
        </IconButton>
      )}
      {!busy && !value && hint && <span className="me-2 text-2xs select-none">{hint}</span>}
    </div>
  );
}
