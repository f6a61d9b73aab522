import { type ReactNode, useId } from 'react';
import { Label } from '#src/shell/ui/inputs/label.tsx';
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#src/shell/ui/inputs/select.tsx';

export interface ChoiceProps<Value extends string> {
  readonly label: string;
  readonly value: Value;
  readonly options: readonly { readonly value: Value; readonly label: string; readonly disabled?: boolean }[];
  readonly onChange: (value: Value) => void;
  readonly disabled?: boolean;
  /** An explanation below the field. */
  readonly children?: ReactNode;
}

export function Choice<Value extends string>({
  label,
  value,
  options,
  onChange,
  disabled,
  children,
}: ChoiceProps<Value>) {
  const id = useId();
  return (
    <div className="grid grid-cols-1 gap-1.5">
      <Label id={id}>{label}</Label>
      <Select value={value} disabled={disabled} onValueChange={(next) => onChange(next as Value)}>
        <SelectTrigger aria-labelledby={id} aria-describedby={`${id}-note`}>
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          {options.map((option) => (
            <SelectItem key={option.value} value={option.value} disabled={option.disabled}>
              {option.label}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
      <div id={`${id}-note`} className="grid gap-1 text-sm text-muted-foreground empty:hidden">
        {children}
      </div>
    </div>
  );
}
