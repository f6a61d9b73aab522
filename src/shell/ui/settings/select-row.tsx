import { useId, type ReactNode } from 'react';
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../inputs/select.tsx';
import { SettingsRow, type SettingsRowProps } from './settings-row.tsx';

export interface SelectOption<Value extends string> {
  readonly value: Value;
  readonly label: string;
  /** Shown before the label. */
  readonly icon?: ReactNode;
  /** The language of the label, if it isn't that of the interface. */
  readonly lang?: string;
  readonly disabled?: boolean;
}

export interface SelectRowProps<Value extends string> extends Pick<
  SettingsRowProps,
  'description' | 'info' | 'icon' | 'tone' | 'stack' | 'className'
> {
  readonly label: string;
  readonly value: Value | '';
  readonly options: readonly SelectOption<Value>[];
  readonly onValueChange: (value: Value) => void;
  /** Shown if the value isn't among the options. */
  readonly placeholder?: string;
  readonly disabled?: boolean;
  /** Shown before the select box. */
  readonly children?: ReactNode;
}

/** A settings row with a select box. */
export function SelectRow<Value extends string>({
  value,
  options,
  onValueChange,
  placeholder,
  disabled,
  children,
  ...row
}: SelectRowProps<Value>) {
  const id = useId();
  return (
    <SettingsRow {...row} controlId={id}>
      {children}
      <Select value={value} disabled={disabled} onValueChange={(next) => onValueChange(next as Value)}>
        <SelectTrigger id={id} aria-describedby={`${id}-hint`} className="w-44 sm:w-fit sm:min-w-44 sm:max-w-72">
          <SelectValue placeholder={placeholder} />
        </SelectTrigger>
        <SelectContent align="end">
          {options.map((option) => (
            <SelectItem
              key={option.value}
              value={option.value}
              textValue={option.label}
              lang={option.lang}
              disabled={option.disabled}
            >
              {option.icon ? (
                <span className="inline-flex items-center gap-2">
                  {option.icon}
                  {option.label}
                </span>
              ) : (
                option.label
              )}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </SettingsRow>
  );
}
