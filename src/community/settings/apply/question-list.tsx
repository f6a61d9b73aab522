import { ChevronDown, ListChecks, Plus, TextCursorInput, TextAlignStart, type LucideIcon } from 'lucide-react';
import { useId, useState } from 'react';
import { pickApplyText } from '#src/i18n/language-texts.ts';
import { type MessageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { moveArrayItem } from '#src/shell/gestures/sortable-rules.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { Label } from '#src/shell/ui/inputs/label.tsx';
import { passFocusOn } from '#src/shell/ui/focus/pass-focus-on.ts';
import { SegmentedChoice } from '#src/shell/ui/inputs/segmented-choice.tsx';
import { Switch } from '#src/shell/ui/inputs/switch.tsx';
import { MAX_OPTIONS } from '#src/community/admin/apply/parse-apply-form.ts';
import type { ApplyOption, ApplyQuestion, ApplyQuestionType } from '#src/community/admin/apply/types.ts';
import {
  APPLY_TYPE_MAX_LENGTH,
  convertQuestionType,
  lacksLanguage,
  longestAnswer,
  MAX_QUESTION_TEXT,
  MAX_QUESTIONS,
  newOption,
  newQuestion,
  textsOfQuestion,
  withText,
} from './apply-form-draft.ts';
import { ItemButtons, type ItemPosition } from '../item-buttons.tsx';
import { UntranslatedDot } from './language-picker.tsx';
import { NumberStepper } from './number-stepper.tsx';

const MESSAGES = messageDescriptorMap({
  add: { id: 'apply.settings.addQuestion', defaultMessage: 'Question' },
  new: { id: 'apply.settings.newQuestion', defaultMessage: 'New question' },
  text: { id: 'apply.settings.questionText', defaultMessage: 'Question text' },
  type: { id: 'apply.settings.questionType', defaultMessage: 'Answer type' },
  required: { id: 'apply.settings.required', defaultMessage: 'Required' },
  optional: { id: 'apply.settings.optional', defaultMessage: 'optional' },
  moveUp: { id: 'apply.settings.moveUp', defaultMessage: 'Move up' },
  moveDown: { id: 'apply.settings.moveDown', defaultMessage: 'Move down' },
  minLength: { id: 'apply.settings.minLength', defaultMessage: 'Min. characters' },
  maxLength: { id: 'apply.settings.maxLength', defaultMessage: 'Max. characters' },
  options: { id: 'apply.settings.options', defaultMessage: 'Options' },
  optionText: { id: 'apply.settings.optionText', defaultMessage: 'Option {n}' },
  addOption: { id: 'apply.settings.addOption', defaultMessage: 'Option' },
  ownAnswer: { id: 'apply.settings.ownAnswer', defaultMessage: 'Own answer' },
});
const TYPES: readonly (readonly [ApplyQuestionType, LucideIcon, MessageDescriptor])[] = [
  ['short', TextCursorInput, { id: 'apply.settings.typeShort', defaultMessage: 'Short' }],
  ['long', TextAlignStart, { id: 'apply.settings.typeLong', defaultMessage: 'Long' }],
  ['choice', ListChecks, { id: 'apply.settings.typeChoice', defaultMessage: 'Choice' }],
];
const LENGTH_STEP = 10;

interface ApplyQuestionListProps {
  readonly questions: readonly ApplyQuestion[];
  readonly language: string;
  readonly disabled: boolean;
  /** Index of a question that prevents publishing. */
  readonly faulty: number | undefined;
  readonly onChange: (questions: readonly ApplyQuestion[]) => void;
}

export function ApplyQuestionList({ disabled, faulty, language, onChange, questions }: ApplyQuestionListProps) {
  const { formatMessage } = useAppIntl();
  const [openId, setOpenId] = useState(questions.length === 1 ? questions[0]?.id : undefined);
  const add = () => {
    const question = newQuestion(questions);
    onChange([...questions, question]);
    setOpenId(question.id);
  };
  return (
    <div className="grid grid-cols-1 gap-2">
      <ol className="grid grid-cols-1 gap-2">
        {questions.map((question, index) => (
          <li
            key={question.id}
            ref={passFocusOn}
            className={cn('rounded-sm border bg-wash', index === faulty ? 'border-destructive' : 'border-line')}
          >
            <ApplyQuestionEditor
              question={question}
              language={language}
              disabled={disabled}
              position={{ index, count: questions.length }}
              isOpen={question.id === openId}
              onToggle={() => setOpenId(question.id === openId ? undefined : question.id)}
              onChange={(next) => onChange(questions.with(index, next))}
              onMove={(step) => onChange(moveArrayItem(questions, index, index + step))}
              onDelete={() => onChange(questions.toSpliced(index, 1))}
            />
          </li>
        ))}
      </ol>
      {questions.length < MAX_QUESTIONS && (
        <Button icon={<Plus className="size-4" />} className="justify-self-start" disabled={disabled} onClick={add}>
          {formatMessage(MESSAGES.add)}
        </Button>
      )}
    </div>
  );
}

interface ApplyQuestionEditorProps {
  readonly question: ApplyQuestion;
  readonly language: string;
  readonly disabled: boolean;
  readonly position: ItemPosition;
  readonly isOpen: boolean;
  readonly onToggle: () => void;
  readonly onChange: (question: ApplyQuestion) => void;
  readonly onMove: (step: -1 | 1) => void;
  readonly onDelete: () => void;
}

function ApplyQuestionEditor(props: ApplyQuestionEditorProps) {
  const { disabled, isOpen, language, onChange, onDelete, onMove, onToggle, position, question } = props;
  const { formatMessage } = useAppIntl();
  const [, Icon, typeName] = TYPES.find(([type]) => type === question.type)!;
  const title = question.text[language]?.trim() || pickApplyText(question.text, language);
  return (
    <>
      <div className="flex flex-wrap items-center justify-end gap-x-1 pe-1">
        <button
          type="button"
          aria-expanded={isOpen}
          className="flex min-h-11 min-w-0 grow basis-40 items-center gap-2 ps-3 text-start"
          onClick={onToggle}
        >
          <span className="text-muted-foreground tabular-nums">{position.index + 1}</span>
          <Icon role="img" aria-hidden={false} aria-label={formatMessage(typeName)} className="size-4 flex-none" />
          <span className="truncate">{title || formatMessage(MESSAGES.new)}</span>
          {lacksLanguage(textsOfQuestion(question), language) && <UntranslatedDot />}
          {!question.required && (
            <span className="text-sm text-muted-foreground">{formatMessage(MESSAGES.optional)}</span>
          )}
          <ChevronDown aria-hidden className={cn('ms-auto size-4 flex-none', isOpen && 'rotate-180')} />
        </button>
        <ItemButtons labels={MESSAGES} position={position} disabled={disabled} onMove={onMove} onDelete={onDelete} />
      </div>
      {isOpen && <QuestionBody question={question} language={language} disabled={disabled} onChange={onChange} />}
    </>
  );
}

type QuestionBodyProps = Pick<ApplyQuestionEditorProps, 'question' | 'language' | 'disabled' | 'onChange'>;

function QuestionBody({ disabled, language, onChange, question }: QuestionBodyProps) {
  const { formatMessage } = useAppIntl();
  const id = useId();
  const { options = [], type } = question;
  const maxLength = question.maxLength ?? APPLY_TYPE_MAX_LENGTH[type];
  const hasLength = type !== 'choice' || options.some(({ freeText }) => freeText);
  const shownText = pickApplyText(question.text, language);
  const changeMinLength = (next: number) => {
    const { minLength: _, ...rest } = question;
    onChange(next > 0 ? { ...question, minLength: next } : rest);
  };
  return (
    <div className="grid grid-cols-1 gap-3 border-t border-line p-3">
      <Input
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- a new question begins with its text
        autoFocus={!shownText}
        aria-label={formatMessage(MESSAGES.text)}
        placeholder={shownText || formatMessage(MESSAGES.text)}
        maxLength={MAX_QUESTION_TEXT}
        disabled={disabled}
        value={question.text[language] ?? ''}
        onChange={(event) =>
          onChange({ ...question, text: withText(question.text, language, event.currentTarget.value) })
        }
      />
      <SegmentedChoice
        label={formatMessage(MESSAGES.type)}
        value={type}
        disabled={disabled}
        options={TYPES.map(([value, , label]) => ({ value, label: formatMessage(label) }))}
        onChange={(next) => onChange(convertQuestionType(question, next))}
      />
      <div className="flex items-center justify-between">
        <Label htmlFor={`${id}-required`}>{formatMessage(MESSAGES.required)}</Label>
        <Switch
          id={`${id}-required`}
          checked={question.required}
          disabled={disabled}
          onCheckedChange={(required) => onChange({ ...question, required })}
        />
      </div>
      {type === 'choice' && (
        <OptionList
          options={options}
          language={language}
          disabled={disabled}
          onChange={(next) => onChange({ ...question, options: next })}
        />
      )}
      {hasLength && type !== 'choice' && (
        <div className="flex items-center justify-between">
          <Label htmlFor={`${id}-min`}>{formatMessage(MESSAGES.minLength)}</Label>
          <NumberStepper
            id={`${id}-min`}
            value={question.minLength ?? 0}
            max={maxLength}
            step={LENGTH_STEP}
            disabled={disabled}
            onChange={changeMinLength}
          />
        </div>
      )}
      {hasLength && (
        <div className="flex items-center justify-between">
          <Label htmlFor={`${id}-max`}>{formatMessage(MESSAGES.maxLength)}</Label>
          <NumberStepper
            id={`${id}-max`}
            value={maxLength}
            min={Math.max(1, question.minLength ?? 0)}
            max={longestAnswer(type)}
            step={LENGTH_STEP}
            disabled={disabled}
            onChange={(next) => onChange({ ...question, maxLength: next })}
          />
        </div>
      )}
    </div>
  );
}

interface OptionListProps {
  readonly options: readonly ApplyOption[];
  readonly language: string;
  readonly disabled: boolean;
  readonly onChange: (options: readonly ApplyOption[]) => void;
}

function OptionList({ disabled, language, onChange, options }: OptionListProps) {
  const { formatMessage } = useAppIntl();
  const [addedId, setAddedId] = useState<string>();
  const add = () => {
    const option = newOption(options);
    onChange([...options, option]);
    setAddedId(option.id);
  };
  const toggleOwnAnswer = ({ freeText, ...option }: ApplyOption): ApplyOption =>
    freeText ? option : { ...option, freeText: true };
  return (
    <fieldset className="grid gap-2">
      <legend className="mb-1 font-medium">{formatMessage(MESSAGES.options)}</legend>
      {options.map((option, index) => (
        <div key={option.id} ref={passFocusOn} className="flex flex-wrap items-center gap-1">
          <Input
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- whoever adds an option is about to name it
            autoFocus={option.id === addedId}
            className="min-w-0 grow basis-40"
            aria-label={formatMessage(MESSAGES.optionText, { n: index + 1 })}
            placeholder={pickApplyText(option.text, language) || formatMessage(MESSAGES.optionText, { n: index + 1 })}
            maxLength={MAX_QUESTION_TEXT}
            disabled={disabled}
            value={option.text[language] ?? ''}
            onChange={(event) =>
              onChange(
                options.with(index, { ...option, text: withText(option.text, language, event.currentTarget.value) }),
              )
            }
          />
          <Button
            size="small"
            variant={option.freeText ? 'primary' : 'secondary'}
            aria-pressed={option.freeText ?? false}
            disabled={disabled}
            onClick={() => onChange(options.with(index, toggleOwnAnswer(option)))}
          >
            {formatMessage(MESSAGES.ownAnswer)}
          </Button>
          <ItemButtons
            labels={MESSAGES}
            position={{ index, count: options.length }}
            disabled={disabled}
            keepsLast
            onMove={(step) => onChange(moveArrayItem(options, index, index + step))}
            onDelete={() => onChange(options.toSpliced(index, 1))}
          />
        </div>
      ))}
      {options.length < MAX_OPTIONS && (
        <Button
          size="small"
          icon={<Plus className="size-4" />}
          className="justify-self-start"
          disabled={disabled}
          onClick={add}
        >
          {formatMessage(MESSAGES.addOption)}
        </Button>
      )}
    </fieldset>
  );
}
