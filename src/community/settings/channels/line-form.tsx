import { useState, type ReactNode } from 'react';
import { Input } from '#src/shell/ui/inputs/input.tsx';

export interface LineFormProps {
  /** For screen readers. */
  readonly label: string;
  readonly placeholder?: string;
  /** The field follows changes of this value until the user types. */
  readonly initial?: string;
  readonly maxLength?: number;
  readonly isBusy: boolean;
  /** Renders the submit button. */
  readonly button: (text: string) => ReactNode;
  readonly onSubmit: (text: string) => void;
  readonly onCancel: () => void;
  /** Called when the focus leaves the form. */
  readonly onLeave?: (text: string) => void;
}

/** An inline form for a single name. */
export function LineForm(props: LineFormProps) {
  const { button, initial = '', isBusy, label, maxLength, onCancel, onLeave, onSubmit, placeholder } = props;
  const [typed, setTyped] = useState<string>();
  const value = typed ?? initial;
  const text = value.trim();
  return (
    <form
      className="flex min-w-0 flex-1 flex-wrap items-center gap-2"
      onSubmit={(event) => {
        event.preventDefault();
        if (!isBusy) onSubmit(text);
      }}
    >
      <Input
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- the person has just asked to give a name
        autoFocus
        autoComplete="off"
        aria-label={label}
        className="w-20 min-w-0 grow"
        placeholder={placeholder}
        maxLength={maxLength}
        readOnly={isBusy}
        value={value}
        onChange={(event) => setTyped(event.currentTarget.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Escape') return;
          event.preventDefault();
          onCancel();
        }}
        // The button next to the field submits the form itself.
        onBlur={({ currentTarget, relatedTarget }) =>
          !isBusy && !currentTarget.form?.contains(relatedTarget) && onLeave?.(text)
        }
      />
      {button(text)}
    </form>
  );
}
