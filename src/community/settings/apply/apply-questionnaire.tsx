import { useId, useState, type FormEvent } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { pickApplyText } from '#src/i18n/language-texts.ts';
import { messageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Checkbox } from '#src/shell/ui/inputs/checkbox.tsx';
import { Input, Textarea } from '#src/shell/ui/inputs/input.tsx';
import { Label } from '#src/shell/ui/inputs/label.tsx';
import { SegmentedChoice } from '#src/shell/ui/inputs/segmented-choice.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { RulesDialog } from '#src/community/view/rules/rules-dialog.tsx';
import { APPLY_ANSWER_MAX } from '#src/community/admin/apply/parse-apply-form.ts';
import type { Application, ApplyAnswers, ApplyForm, ApplyQuestion } from '#src/community/admin/apply/types.ts';
import { OtherAccounts } from '#src/community/moderation/standing/other-accounts.tsx';
import { ThresholdPage } from '#src/community/moderation/standing/threshold-page.tsx';
import { type AnswerInput, answersOf, isAnswerValid, normalizeAnswer } from './answers.ts';
import { SaveKeyButton } from './save-key.tsx';
import { useAnswers } from './use-answers.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'apply.form.title', defaultMessage: 'Application' },
  lead: { id: 'apply.form.lead', defaultMessage: 'A couple of questions to tell people from bots.' },
  ownAnswer: { id: 'apply.form.otherPlaceholder', defaultMessage: 'Your answer' },
  submit: { id: 'apply.form.submit', defaultMessage: 'Send' },
  sending: { id: 'apply.form.sending', defaultMessage: 'Sending…' },
});
const RULES_ACCEPTED = messageDescriptor({
  id: 'apply.form.rulesAccepted',
  defaultMessage: "I've read the <link>rules</link>",
});

export interface ApplyQuestionnaireProps {
  readonly form: ApplyForm;
  readonly language: string;
  /** The application being edited, if it was sent before. */
  readonly initial?: Application | undefined;
  readonly isSending: boolean;
  readonly error?: string | undefined;
  readonly onSubmit: (answers: ApplyAnswers, name: string | undefined) => void;
  readonly onCancel?: (() => void) | undefined;
}

export function ApplyQuestionnaire(props: ApplyQuestionnaireProps) {
  const { error, form, initial, isSending, language, onCancel, onSubmit } = props;
  const { formatMessage } = useAppIntl();
  const { user } = useCurrentUser();
  const { data: author } = useAuthor(user?.pubkey);
  const { change, inputs } = useAnswers(initial?.content.answers);
  const rules = pickApplyText(form.rules, language);
  const [acceptsRules, setAcceptsRules] = useState(initial !== undefined);
  const canSend =
    !isSending &&
    (acceptsRules || !rules) &&
    form.questions.every((question) => isAnswerValid(question, normalizeAnswer(question, inputs.get(question.id))));

  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (canSend) onSubmit(answersOf(form.questions, inputs), author?.metadata?.name);
  };
  return (
    <ThresholdPage title={formatMessage(MESSAGES.title)}>
      <p className="mb-6 text-balance text-muted-foreground">{formatMessage(MESSAGES.lead)}</p>
      <form className="grid w-full gap-5 text-start" onSubmit={submit}>
        {form.questions.map((question) => (
          <QuestionField
            key={question.id}
            question={question}
            language={language}
            input={inputs.get(question.id) ?? { text: '' }}
            onChange={(input) => change(question.id, input)}
          />
        ))}
        {rules && (
          <AcceptedRules
            text={rules}
            isAccepted={acceptsRules}
            wasRead={initial !== undefined}
            onChange={setAcceptsRules}
          />
        )}
        {!initial && <SaveKeyButton withHint />}
        {error && <ErrorLine className="justify-center">{error}</ErrorLine>}
        <div className="flex gap-2.5 *:flex-1">
          {onCancel && (
            <Button size="large" onClick={onCancel}>
              {formatMessage(COMMON_MESSAGES.cancel)}
            </Button>
          )}
          <Button type="submit" variant="primary" size="large" busy={isSending} disabled={!canSend && !isSending}>
            {formatMessage(isSending ? MESSAGES.sending : MESSAGES.submit)}
          </Button>
        </div>
      </form>
      {!initial && (
        <div className="mt-3">
          <OtherAccounts />
        </div>
      )}
    </ThresholdPage>
  );
}

interface QuestionFieldProps {
  readonly question: ApplyQuestion;
  readonly language: string;
  readonly input: AnswerInput;
  readonly onChange: (input: AnswerInput) => void;
}

function QuestionField({ input, language, onChange, question }: QuestionFieldProps) {
  const { formatMessage } = useAppIntl();
  const id = useId();
  const { maxLength = APPLY_ANSWER_MAX, minLength = 0, options = [], required, type } = question;
  const label = pickApplyText(question.text, language);
  const field = {
    maxLength,
    value: input.text,
    onChange: (event: { readonly currentTarget: { readonly value: string } }) =>
      onChange({ ...input, text: event.currentTarget.value }),
  };
  if (type === 'choice') {
    const isOwnAnswer = options.some((option) => option.id === input.option && option.freeText);
    return (
      <div className="grid gap-2">
        <span aria-hidden className="font-medium">
          {label}
        </span>
        <SegmentedChoice
          label={label}
          value={input.option}
          options={options.map((option) => ({ value: option.id, label: pickApplyText(option.text, language) }))}
          onChange={(option) => onChange({ ...input, option })}
        />
        {isOwnAnswer && (
          <Input
            // eslint-disable-next-line jsx-a11y/no-autofocus -- choosing the option asked for this field
            autoFocus
            aria-label={formatMessage(MESSAGES.ownAnswer)}
            placeholder={formatMessage(MESSAGES.ownAnswer)}
            {...field}
          />
        )}
      </div>
    );
  }
  return (
    <div className="grid gap-2">
      <Label htmlFor={id}>{label}</Label>
      {type === 'long' ? (
        <Textarea id={id} rows={4} aria-required={required} {...field} />
      ) : (
        <Input id={id} aria-required={required} {...field} />
      )}
      {type === 'long' && minLength > 0 && (
        <p className="text-end text-sm text-muted-foreground tabular-nums">
          {input.text.trim().length}/{minLength}
        </p>
      )}
    </div>
  );
}

interface AcceptedRulesProps {
  readonly text: string;
  readonly isAccepted: boolean;
  readonly wasRead: boolean;
  readonly onChange: (isAccepted: boolean) => void;
}

/** The rules can only be accepted after they have been displayed. */
function AcceptedRules({ isAccepted, onChange, text, wasRead }: AcceptedRulesProps) {
  const id = useId();
  const [isOpen, setOpen] = useState(false);
  const [wereOpened, setWereOpened] = useState(wasRead);
  const open = () => {
    setOpen(true);
    setWereOpened(true);
  };
  return (
    <div className="flex items-center gap-2.5">
      <Checkbox
        id={id}
        checked={isAccepted}
        onCheckedChange={(checked) => (wereOpened ? onChange(checked === true) : open())}
      />
      <Label htmlFor={id}>
        <AppMessage
          {...RULES_ACCEPTED}
          values={{
            link: (parts) => (
              <button type="button" className="text-primary underline underline-offset-3" onClick={open}>
                {parts}
              </button>
            ),
          }}
        />
      </Label>
      <RulesDialog open={isOpen} text={text} onOpenChange={setOpen} onAccept={() => onChange(true)} />
    </div>
  );
}
