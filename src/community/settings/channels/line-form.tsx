import { useState, type ReactNode } from 'react';
import { Input } from '#src/shell/ui/inputs/input.tsx';

export interface LineFormProps {
  /** For readers. */
  readonly label: string;
  readonly placeholder?: string;
  /** When it changes, so does what nobody has typed over. */
  readonly initial?: string;
  readonly maxLength?: number;
  readonly isBusy: boolean;
  /** What submits it. */
  readonly button: (text: string) => ReactNode;
  readonly onSubmit: (text: string) => void;
  readonly onCancel: () => void;
  /** The person went on to something else. */
  readonly onLeave?: (text: string) => void;
}

/** Asks for one name where the person has just asked to give it. */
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
        // The button beside it submits by itself.
        onBlur={({ currentTarget, relatedTarget }) =>
          !isBusy && !currentTarget.form?.contains(relatedTarget) && onLeave?.(text)
        }
      />
      {button(text)}
    </form>
  );
}
