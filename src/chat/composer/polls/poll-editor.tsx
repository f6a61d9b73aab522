import { Plus, X } from 'lucide-react';
import { useContext, useImperativeHandle, useRef, type Dispatch, type Ref, type SetStateAction } from 'react';
import { useSetting } from '#src/core/config/use-setting.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { stripTrackingParams } from '#src/core/urls/tracking-params.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { leaveFocusToText } from '../text/leave-focus-to-text.ts';
import type { ChatWriting } from '../types.ts';
import { useMountTransition } from '../use-mount-transition.ts';
import { filledOptions, MIN_POLL_OPTIONS, newPollOption, type PollDraft } from './poll-draft.ts';

const MESSAGES = messageDescriptorMap({
  poll: { id: 'chatComposer.poll', defaultMessage: 'Poll' },
  close: { id: 'chatComposer.closePoll', defaultMessage: 'Close poll' },
  option: { id: 'chatComposer.optionN', defaultMessage: 'Option {number}' },
  removeOption: { id: 'chatComposer.removeOption', defaultMessage: 'Remove option' },
  addOption: { id: 'chatComposer.addOption', defaultMessage: 'Add option' },
  single: { id: 'chatComposer.singleChoice', defaultMessage: 'Single choice' },
  multiple: { id: 'chatComposer.multipleChoice', defaultMessage: 'Multiple choice' },
  days: { id: 'chatComposer.days', defaultMessage: '{days}d' },
  notPublished: { id: 'chatComposer.pollNotPublished', defaultMessage: 'Poll not published' },
  failed: { id: 'chatComposer.pollFailed', defaultMessage: 'Failed to publish poll.' },
});

const MAX_OPTIONS = 8;
const MAX_LABEL_CHARS = 100;
const DURATIONS_DAYS = [1, 3, 7, 0];

export interface PollEditorProps extends Pick<ChatWriting, 'canSend' | 'sendPoll'> {
  readonly poll: PollDraft;
  readonly onChange: Dispatch<SetStateAction<PollDraft>>;
  /** The composer's text. */
  readonly text: string;
  /** Publishes the poll, for the composer's send key and button. */
  readonly publishRef: Ref<() => void>;
  readonly onPublished: () => void;
}

/** Edits the options of a poll, whose question is in the text box. */
export function PollEditor({ poll, onChange, text, publishRef, onPublished, canSend, sendPoll }: PollEditorProps) {
  const { formatMessage } = useAppIntl();
  const withoutTracking = useSetting('stripTrackingParams');
  const { user } = useContext(CurrentUserContext);
  const { mounted, visible } = useMountTransition(poll.isOpen);
  const { durationDays, options, pollType } = poll;
  const section = useRef<HTMLElement>(null);

  const publish = async () => {
    const question = withoutTracking ? stripTrackingParams(text.trim()) : text.trim();
    const answers = filledOptions(poll);
    if (question && answers.length < MIN_POLL_OPTIONS) return focusNextEmpty(section.current);
    if (!question || !user || poll.isPublishing) return;
    const refusal = canSend?.();
    if (refusal) {
      toast({ variant: 'destructive', title: formatMessage(MESSAGES.notPublished), description: refusal });
      return;
    }
    onChange({ ...poll, isPublishing: true });
    try {
      await sendPoll?.({ question, options: answers, pollType, durationDays });
      onPublished();
    } catch {
      // Signing can take long, so options that were edited meanwhile are kept.
      onChange((current) => ({ ...current, isPublishing: false }));
      toast({
        variant: 'destructive',
        title: formatMessage(COMMON_MESSAGES.error),
        description: formatMessage(MESSAGES.failed),
      });
    }
  };
  useImperativeHandle(publishRef, () => () => void publish());

  if (!mounted) return null;
  return (
    <div
      inert={!poll.isOpen}
      className={cn(
        'grid grid-rows-[0fr] opacity-0 transition-[grid-template-rows,opacity] duration-200 ease-out',
        visible && 'grid-rows-[1fr] opacity-100',
      )}
    >
      <section ref={section} aria-label={formatMessage(MESSAGES.poll)} className="min-h-0 overflow-hidden">
        {/* Scrolls, because a small phone with an open keyboard has no room for all of it. */}
        <div className="grid max-h-[max(10rem,calc(100dvh-13rem))] gap-2 overflow-y-auto border-t border-line p-2">
          <div className="flex items-center justify-between text-sm font-medium">
            {formatMessage(MESSAGES.poll)}
            <IconButton
              label={formatMessage(MESSAGES.close)}
              onClick={() => {
                leaveFocusToText(section.current);
                onChange({ ...poll, isOpen: false });
              }}
              className="size-7 touch:size-11"
            >
              <X className="size-4" />
            </IconButton>
          </div>
          {options.map((option, index) => {
            const label = formatMessage(MESSAGES.option, { number: index + 1 });
            return (
              <div key={option.id} className="flex items-center gap-1">
                <Input
                  value={option.label}
                  maxLength={MAX_LABEL_CHARS}
                  aria-label={label}
                  placeholder={label}
                  dir="auto"
                  onKeyDown={({ key, nativeEvent }) =>
                    key === 'Enter' && !nativeEvent.isComposing && focusNextEmpty(section.current)
                  }
                  onChange={({ currentTarget }) =>
                    onChange({ ...poll, options: options.with(index, { ...option, label: currentTarget.value }) })
                  }
                />
                <IconButton
                  label={formatMessage(MESSAGES.removeOption)}
                  disabled={options.length <= MIN_POLL_OPTIONS}
                  onClick={() => onChange({ ...poll, options: options.toSpliced(index, 1) })}
                  className="size-9 touch:size-11"
                >
                  <X className="size-4" />
                </IconButton>
              </div>
            );
          })}
          {options.length < MAX_OPTIONS && (
            <Button
              size="small"
              variant="ghost"
              icon={<Plus />}
              className="-ms-2.5 justify-self-start touch:-ms-3.5"
              onClick={() => onChange({ ...poll, options: [...options, newPollOption()] })}
            >
              {formatMessage(MESSAGES.addOption)}
            </Button>
          )}
          <div className="flex flex-wrap justify-between gap-2">
            <div className="flex gap-1">
              {(['singlechoice', 'multiplechoice'] as const).map((type) => (
                <Choice key={type} isChosen={type === pollType} onChoose={() => onChange({ ...poll, pollType: type })}>
                  {formatMessage(type === 'singlechoice' ? MESSAGES.single : MESSAGES.multiple)}
                </Choice>
              ))}
            </div>
            <div className="flex gap-1">
              {DURATIONS_DAYS.map((days) => (
                <Choice
                  key={days}
                  isChosen={days === durationDays}
                  onChoose={() => onChange({ ...poll, durationDays: days })}
                >
                  {days === 0 ? '∞' : formatMessage(MESSAGES.days, { days })}
                </Choice>
              ))}
            </div>
          </div>
        </div>
      </section>
    </div>
  );
}

/** Enter in the question or an option moves the focus to the next empty option. */
const focusNextEmpty = (section: HTMLElement | null): void =>
  [...(section?.querySelectorAll('input') ?? [])].find(({ value }) => !value.trim())?.focus();

interface ChoiceProps {
  readonly isChosen: boolean;
  readonly onChoose: () => void;
  readonly children: string;
}

const Choice = ({ isChosen, onChoose, children }: ChoiceProps) => (
  <button type="button" aria-pressed={isChosen} className="pill-tab px-2.5" onClick={onChoose}>
    {children}
  </button>
);
