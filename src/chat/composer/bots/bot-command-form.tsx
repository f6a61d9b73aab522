import { SendHorizontal, X } from 'lucide-react';
import { useEffect, useId, useState, type KeyboardEvent, type ReactNode } from 'react';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { PersonAvatar } from '../../timeline/message/person-avatar.tsx';
import { pressHandlers } from '../complete/press-handlers.ts';
import { MAX_ARG_VALUE_BYTES } from './command-line.ts';
import type { BotCommandArg, BotCommandEntry } from './command-list.ts';
import { cleanTyped, planCommandLine, type ArgField } from './form-fields.ts';
import { botDisplayLabel, hasSuggestions, suggestValues, type RoomPeople, type Suggestion } from './suggest-values.ts';

const MESSAGES = messageDescriptorMap({
  using: {
    id: 'botCommandComposer.usingWith',
    defaultMessage: '<s>Using</s> <cmd>/{command}</cmd> <s>with</s> <bot>{name}</bot>',
  },
  cancel: { id: 'botCommandComposer.cancel', defaultMessage: 'Cancel command' },
  send: { id: 'botCommandComposer.send', defaultMessage: 'Send command' },
  member: { id: 'botCommandComposer.memberPlaceholder', defaultMessage: '@member' },
  skip: { id: 'botCommandComposer.skip', defaultMessage: '(skip)' },
});

type FieldElement = HTMLInputElement | HTMLTextAreaElement | HTMLButtonElement;
type CaretSide = 'start' | 'end';

const EMPTY: ArgField = { text: '' };

export interface BotCommandFormProps {
  readonly entry: BotCommandEntry;
  readonly people: RoomPeople;
  readonly onSubmit: (line: string) => void;
  readonly onCancel: () => void;
}

/** A form for the arguments of a bot's command, one after another. It can be used entirely by keyboard. */
export function BotCommandForm({ entry, people, onSubmit, onCancel }: BotCommandFormProps) {
  const { formatMessage } = useAppIntl();
  const { args, name } = entry.command;
  const listId = useId();
  const [fields, setFields] = useState<readonly ArgField[]>(() => args.map(() => EMPTY));
  const [focused, setFocused] = useState(0);
  const [list, setList] = useState<{ readonly at: number; readonly highlighted: number } | undefined>(() =>
    args[0] && hasSuggestions(args[0].type) ? { at: 0, highlighted: 0 } : undefined,
  );
  const bot = botDisplayLabel(entry.bot, people.names);

  const suggestionsAt = (index: number): readonly Suggestion[] => {
    const arg = args[index];
    const isOpen = arg && list?.at === index;
    return isOpen ? suggestValues(arg, fields[index]?.text ?? '', people, formatMessage(MESSAGES.skip)) : [];
  };
  const change = (index: number, field: ArgField) => setFields((all) => all.with(index, field));
  const openList = (index: number) => setList({ at: index, highlighted: 0 });
  const elementAt = (index: number) => document.getElementById(`${listId}-field-${index}`) as FieldElement | null;
  const focusField = (index: number, side: CaretSide) => {
    const element = elementAt(index);
    const arg = args[index];
    if (!element || !arg) return;
    element.focus();
    if (!(element instanceof HTMLButtonElement)) {
      const caret = side === 'start' ? 0 : element.value.length;
      element.setSelectionRange(caret, caret);
    }
    if (hasSuggestions(arg.type)) openList(index);
  };
  useEffect(() => document.getElementById(`${listId}-field-0`)?.focus(), [listId]);

  const submit = () => {
    const planned = planCommandLine(entry, fields);
    if ('line' in planned) return onSubmit(planned.line);
    change(planned.wrongAt, { ...(fields[planned.wrongAt] ?? EMPTY), isWrong: true });
    focusField(planned.wrongAt, 'end');
  };
  const choose = (index: number, { isPerson, label, value }: Suggestion) => {
    change(index, isPerson ? { text: label, npub: safeNpubEncode(value) } : { text: value });
    setList(undefined);
    if (index < args.length - 1) focusField(index + 1, 'start');
    else elementAt(index)?.focus();
  };

  const onKeyDown = (index: number, event: KeyboardEvent<FieldElement>) => {
    if (event.nativeEvent.isComposing) return;
    const { key } = event;
    const element = event.currentTarget;
    const isButton = element instanceof HTMLButtonElement;
    const take = (act: () => void) => {
      event.preventDefault();
      event.stopPropagation();
      act();
    };
    const suggestions = suggestionsAt(index);
    if (list && suggestions.length > 0) {
      const move = (step: number) =>
        setList({ at: index, highlighted: (list.highlighted + step + suggestions.length) % suggestions.length });
      const highlighted = suggestions[list.highlighted];
      if (key === 'ArrowDown') return take(() => move(1));
      if (key === 'ArrowUp') return take(() => move(-1));
      if (highlighted && (key === 'Enter' || (key === ' ' && isButton))) return take(() => choose(index, highlighted));
      if (key === 'Escape') return take(() => setList(undefined));
    }
    if (isButton && [' ', 'ArrowDown', 'ArrowUp'].includes(key)) return take(() => openList(index));
    const isLast = index === args.length - 1;
    if (key === 'Enter') {
      if (event.shiftKey && element instanceof HTMLTextAreaElement) return undefined;
      return take(() => (isLast || event.ctrlKey || event.metaKey ? submit() : focusField(index + 1, 'start')));
    }
    if (key === 'Escape') return take(onCancel);
    const move = (act: () => void) => {
      event.preventDefault();
      act();
    };
    if ((key === 'Backspace' || key === 'Delete') && !fields[index]?.text) {
      return move(() => (index === 0 ? onCancel() : focusField(index - 1, 'end')));
    }
    if (key === 'ArrowRight' && !isLast && isCaretAt(element, 'end')) return move(() => focusField(index + 1, 'start'));
    if (key === 'ArrowLeft' && index > 0 && isCaretAt(element, 'start'))
      return move(() => focusField(index - 1, 'end'));
    return undefined;
  };

  const propsAt = (index: number, { name: label, type }: BotCommandArg) => ({
    id: `${listId}-field-${index}`,
    'aria-label': label,
    'aria-invalid': fields[index]?.isWrong || undefined,
    ...(hasSuggestions(type) && {
      role: 'combobox',
      'aria-haspopup': 'listbox' as const,
      'aria-expanded': list?.at === index,
      'aria-controls': listId,
      'aria-activedescendant': list?.at === index ? `${listId}-${list.highlighted}` : undefined,
    }),
    onFocus: () => {
      setFocused(index);
      if (type === 'user') openList(index);
    },
    onBlur: () => setList((current) => (current?.at === index ? undefined : current)),
    onKeyDown: (event: KeyboardEvent<FieldElement>) => onKeyDown(index, event),
  });
  const type = (index: number, { type: argType }: BotCommandArg, typed: string) => {
    change(index, { text: cleanTyped(argType, typed) });
    if (argType === 'user') openList(index);
  };

  const control = (arg: BotCommandArg, index: number) => {
    const text = fields[index]?.text ?? '';
    if (arg.type === 'choice' || arg.type === 'bool') {
      return (
        <button
          {...propsAt(index, arg)}
          type="button"
          className="min-w-8 text-start outline-none"
          onMouseDown={(event) => {
            event.preventDefault();
            event.currentTarget.focus();
            if (list?.at === index) setList(undefined);
            else openList(index);
          }}
        >
          {text || <span className="text-muted-foreground">…</span>}
        </button>
      );
    }
    const shared = {
      ...propsAt(index, arg),
      value: text,
      maxLength: MAX_ARG_VALUE_BYTES,
      className: 'min-w-0 bg-transparent outline-none',
    };
    if (arg.type === 'string' && index === args.length - 1) {
      return (
        <textarea
          {...shared}
          rows={1}
          autoComplete="off"
          spellCheck
          className={cn(shared.className, 'field-sizing-content max-h-30 flex-1 resize-none')}
          onChange={({ currentTarget }) => type(index, arg, currentTarget.value)}
        />
      );
    }
    return (
      <input
        {...shared}
        type="text"
        size={8}
        autoComplete="off"
        spellCheck={arg.type === 'string'}
        inputMode={arg.type === 'int' || arg.type === 'number' ? 'decimal' : undefined}
        placeholder={arg.type === 'user' ? formatMessage(MESSAGES.member) : undefined}
        onChange={({ currentTarget }) => type(index, arg, currentTarget.value)}
      />
    );
  };

  return (
    <div data-instead-of-text role="group" aria-label={`/${name}`} className="grid gap-1 ps-1">
      <div className="flex min-w-0 items-center gap-1.5 text-xs text-muted-foreground">
        <span className="flex min-w-0 items-center gap-1">
          {formatMessage(MESSAGES.using, {
            command: name,
            name: bot,
            s: (parts: ReactNode[]) => <span>{parts}</span>,
            cmd: (parts: ReactNode[]) => <b className="flex-none font-mono text-foreground">{parts}</b>,
            bot: (parts: ReactNode[]) => (
              <span className="flex min-w-0 items-center gap-1 text-foreground">
                <PersonAvatar pubkey={entry.bot} className="size-4 flex-none text-2xs" />
                <bdi className="truncate">{parts}</bdi>
              </span>
            ),
          })}
        </span>
        {args[focused]?.description && (
          <span className="min-w-0 truncate border-s border-line ps-1.5">{args[focused].description}</span>
        )}
        <IconButton label={formatMessage(MESSAGES.cancel)} onClick={onCancel} className="ms-auto size-6 touch:size-11">
          <X className="size-4" />
        </IconButton>
      </div>
      <div className="flex items-end gap-1">
        <div className="flex min-w-0 flex-1 flex-wrap gap-1">
          {args.map((arg, index) => (
            <div
              key={arg.name}
              className={cn(
                'relative flex min-h-9 max-w-full items-center gap-2 rounded-md border px-2 py-1 text-base touch:min-h-11',
                fields[index]?.isWrong ? 'hatch border-(--ink-error)' : 'border-line focus-within:border-primary',
                arg.type === 'string' && index === args.length - 1 && 'min-w-40 flex-1',
              )}
            >
              <span aria-hidden className="flex-none font-mono text-2xs text-muted-foreground uppercase">
                {arg.name}
                {arg.required && <span className="text-destructive">*</span>}
              </span>
              {control(arg, index)}
              <SuggestionList
                id={listId}
                label={arg.name}
                suggestions={suggestionsAt(index)}
                highlighted={list?.highlighted ?? 0}
                onChoose={(suggestion) => choose(index, suggestion)}
              />
            </div>
          ))}
        </div>
        <IconButton label={formatMessage(MESSAGES.send)} onClick={submit} className="size-9 rounded-md touch:size-11">
          <SendHorizontal className="size-5" />
        </IconButton>
      </div>
    </div>
  );
}

interface SuggestionListProps {
  readonly id: string;
  readonly label: string;
  readonly suggestions: readonly Suggestion[];
  readonly highlighted: number;
  readonly onChoose: (suggestion: Suggestion) => void;
}

function SuggestionList({ id, label, suggestions, highlighted, onChoose }: SuggestionListProps) {
  if (suggestions.length === 0) return null;
  return (
    <div
      id={id}
      role="listbox"
      aria-label={label}
      // Positioned above the line that names the command.
      className="menu cut frame absolute start-0 bottom-full z-20 mb-9 touch:mb-14 max-h-48 w-max max-w-60 min-w-36 overflow-y-auto"
    >
      {suggestions.map((suggestion, index) => (
        <div
          key={suggestion.value}
          id={`${id}-${index}`}
          role="option"
          aria-selected={index === highlighted}
          data-highlighted={index === highlighted ? '' : undefined}
          className={cn('menu-row cut', suggestion.isSkip && 'text-muted-foreground italic')}
          ref={index === highlighted ? (row) => row?.scrollIntoView({ block: 'nearest' }) : undefined}
          {...pressHandlers(() => onChoose(suggestion))}
        >
          {suggestion.isPerson && <PersonAvatar pubkey={suggestion.value} className="size-4 flex-none" />}
          <span className="truncate">{suggestion.label}</span>
        </div>
      ))}
    </div>
  );
}

function isCaretAt(element: FieldElement, side: CaretSide): boolean {
  if (element instanceof HTMLButtonElement) return true;
  const { selectionEnd, selectionStart, value } = element;
  return selectionStart === selectionEnd && selectionStart === (side === 'start' ? 0 : value.length);
}
