import { Check, X } from 'lucide-react';
import { useState, type KeyboardEvent } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { caretToEnd } from '#src/shell/ui/focus/caret-to-end.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Input, Textarea } from '#src/shell/ui/inputs/input.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';

export interface InlineEditorProps {
  /** For screen readers. */
  readonly label: string;
  readonly initial: string;
  readonly isSaving: boolean;
  /** Also allows an empty text. */
  readonly multiline?: boolean;
  readonly placeholder?: string;
  readonly onSave: (text: string) => void;
  readonly onCancel: () => void;
}

/** Edits a text in place. */
export function InlineEditor(props: InlineEditorProps) {
  const { initial, isSaving, label, multiline = false, onCancel, onSave, placeholder } = props;
  const { formatMessage } = useAppIntl();
  const [value, setValue] = useState(initial);
  const text = value.trim();
  const cannotSave = isSaving || (!multiline && !text);
  const field = {
    value,
    placeholder,
    'aria-label': label,
    onKeyDown: (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || isSaving) return;
      event.preventDefault();
      onCancel();
    },
  };
  return (
    <form
      className={cn('flex w-full gap-1', multiline ? 'items-start' : 'items-center')}
      onSubmit={(event) => {
        event.preventDefault();
        if (!cannotSave) onSave(text);
      }}
    >
      {multiline ? (
        <Textarea
          {...field}
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- the person has just asked to edit it
          autoFocus
          rows={3}
          onFocus={caretToEnd}
          onChange={(event) => setValue(event.currentTarget.value)}
        />
      ) : (
        <Input
          {...field}
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- the person has just asked to edit it
          autoFocus
          autoComplete="off"
          className="text-center"
          onChange={(event) => setValue(event.currentTarget.value)}
        />
      )}
      <IconButton type="submit" label={formatMessage(COMMON_MESSAGES.save)} disabled={cannotSave}>
        {isSaving ? <Spinner /> : <Check />}
      </IconButton>
      <IconButton label={formatMessage(COMMON_MESSAGES.cancel)} disabled={isSaving} onClick={onCancel}>
        <X />
      </IconButton>
    </form>
  );
}
