import { Plus, X } from 'lucide-react';
import { type KeyboardEvent, useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { MAX_LABEL_CHARS, MAX_LABELS, normalizeIssueLabels } from './git-templates.ts';

const MESSAGES = messageDescriptorMap({
  newLabel: { id: 'newIssueDialog.newLabel', defaultMessage: 'New label' },
  placeholder: { id: 'newIssueDialog.newLabelPlaceholder', defaultMessage: 'new label' },
  add: { id: 'newIssueDialog.addLabel', defaultMessage: 'Add a label' },
});

interface LabelChoiceProps {
  readonly suggestions: readonly string[];
  readonly labels: readonly string[];
  readonly onChange: (labels: readonly string[]) => void;
  /** The label being typed, or `undefined`. */
  readonly typed: string | undefined;
  readonly onType: (text: string | undefined) => void;
  readonly disabled: boolean;
}

/** Selects labels of the repository and creates new ones. */
export function LabelChoice({ disabled, labels, onChange, onType, suggestions, typed }: LabelChoiceProps) {
  const { formatMessage } = useAppIntl();
  const [isEscaping, setEscaping] = useState(false);
  const isFull = labels.length >= MAX_LABELS;
  const offered = [...suggestions, ...labels.filter((label) => !suggestions.includes(label))];
  const toggle = (label: string) =>
    onChange(labels.includes(label) ? labels.filter((each) => each !== label) : [...labels, label]);
  const commit = () => {
    if (typed?.trim()) onChange(normalizeIssueLabels([...labels, typed]));
    onType(undefined);
  };
  const press = (event: KeyboardEvent<HTMLInputElement>) => {
    const leaves = event.key === 'Escape' || (!typed && (event.key === 'Backspace' || event.key === 'Delete'));
    if (leaves) {
      setEscaping(true);
      onType(undefined);
    } else if (event.key === 'Enter' || event.key === ',') commit();
    else return;
    event.preventDefault();
    event.stopPropagation();
  };
  return (
    <div className="flex flex-wrap items-center gap-1.5">
      {offered.map((label) => {
        const isChosen = labels.includes(label);
        return (
          <button
            key={label}
            type="button"
            aria-pressed={isChosen}
            disabled={disabled || (isFull && !isChosen)}
            className={cn(
              'pill flex max-w-48 items-center gap-1 disabled:opacity-50 touch:min-h-9',
              isChosen && 'bg-primary text-primary-foreground',
            )}
            onClick={() => toggle(label)}
          >
            <span className="truncate">{label}</span>
            {isChosen && <X aria-hidden className="size-3 flex-none" />}
          </button>
        );
      })}
      {!isFull && typed === undefined && (
        <button
          type="button"
          disabled={disabled}
          className="pill flex items-center gap-1 touch:min-h-9"
          onClick={() => {
            setEscaping(false);
            onType('');
          }}
        >
          <Plus aria-hidden className="size-3" />
          {formatMessage(MESSAGES.add)}
        </button>
      )}
      {!isFull && typed !== undefined && (
        <Input
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- it was asked for
          autoFocus
          value={typed}
          maxLength={MAX_LABEL_CHARS}
          disabled={disabled}
          aria-label={formatMessage(MESSAGES.newLabel)}
          placeholder={formatMessage(MESSAGES.placeholder)}
          className="h-8 w-36 text-sm"
          onChange={(event) => onType(event.currentTarget.value)}
          onKeyDown={press}
          onBlur={() => !isEscaping && commit()}
        />
      )}
    </div>
  );
}
