import { ClipboardList, Link, ListChecks, ScrollText } from 'lucide-react';
import { useId, useState } from 'react';
import { getBuildConfig, isConfiguredCommunity } from '#src/core/config/build-config.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { baseLanguage, isSupportedLanguage } from '#src/i18n/languages.ts';
import { type LanguageTexts, pickApplyText, RULES_TEXT_MAX } from '#src/i18n/language-texts.ts';
import { type MessageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { AwaitedPage } from '#src/shell/ui/parts/awaited-page.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Input, Textarea } from '#src/shell/ui/inputs/input.tsx';
import { PillTabs } from '#src/shell/ui/inputs/pill-tabs.tsx';
import { SegmentedChoice } from '#src/shell/ui/inputs/segmented-choice.tsx';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { copyOrToast } from '#src/shell/ui/toasts/copy-or-toast.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import {
  normalizeRulesTexts,
  readCommunityRules,
  RULES_CUSTOM_KEY,
  sameRulesTexts,
} from '#src/community/view/rules/community-rules.ts';
import { applyFormNaddr } from '#src/community/admin/apply/apply-form.ts';
import { defaultApplyForm } from '#src/community/admin/apply/parse-apply-form.ts';
import type { ApplyForm, ApplyFormKey, PublishedApplyForm } from '#src/community/admin/apply/types.ts';
import { openDoor } from '#src/community/admin/invites/open-door.ts';
import { useCommunityMetadata } from '#src/community/admin/metadata/use-community-metadata.ts';
import { FormUnreachable } from '#src/community/moderation/apply/form-unreachable.tsx';
import {
  useApplyFormKey,
  useOwnApplyForm,
  usePublishApplyForm,
} from '#src/community/moderation/apply/use-own-apply-form.ts';
import { useRun } from '#src/shell/ui/use-run.ts';
import { useBriefly } from '#src/shell/ui/use-briefly.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import { makerOfLink } from '#src/community/protocol/rules/invite-registries.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import {
  applyFormLanguages,
  type ApplyFormProblem,
  joinApplyForms,
  joinTexts,
  MAX_MESSAGE,
  normalizeApplyForm,
  textsOfQuestion,
  validateApplyForm,
  withText,
} from './apply-form-draft.ts';
import { ApplyLanguagePicker, type EditedLanguage } from './language-picker.tsx';
import { NumberStepper } from './number-stepper.tsx';
import { ApplyQuestionList } from './question-list.tsx';

const SECTIONS = messageDescriptorMap({
  intake: { id: 'apply.settings.status', defaultMessage: 'Applications' },
  questions: { id: 'apply.settings.questions', defaultMessage: 'Questions' },
  rules: { id: 'apply.landing.rules', defaultMessage: 'Rules' },
});
const STATUS = messageDescriptorMap({
  open: { id: 'apply.settings.open', defaultMessage: 'Open' },
  paused: { id: 'apply.settings.paused', defaultMessage: 'Paused' },
  closed: { id: 'apply.settings.closed', defaultMessage: 'Closed' },
});
const MESSAGES = messageDescriptorMap({
  openSite: {
    id: 'apply.settings.openSite',
    defaultMessage:
      "Anyone who opens this site joins and can read everything written so far, whatever you choose here. People have to apply only once the site's settings name this form (OSTREL_APPLY).",
  },
  unnamed: {
    id: 'apply.settings.unnamed',
    defaultMessage: "People can apply only once the site's settings name this form (OSTREL_APPLY).",
  },
  message: { id: 'apply.settings.message', defaultMessage: 'Message' },
  protection: { id: 'apply.settings.protection', defaultMessage: 'Protection against spam' },
  retry: { id: 'apply.settings.retry', defaultMessage: 'Reapply after' },
  retryNow: { id: 'apply.settings.retryNow', defaultMessage: 'Anytime' },
  retryDays: { id: 'apply.settings.retryDays', defaultMessage: '{days, plural, one {# day} other {# days}}' },
  retryNever: { id: 'apply.settings.retryNever', defaultMessage: 'Never' },
  limit: { id: 'apply.settings.limit', defaultMessage: 'Shown per day' },
  copyLink: { id: 'apply.settings.copyLink', defaultMessage: 'Copy application link' },
  saved: { id: 'apply.settings.saved', defaultMessage: 'Saved' },
  saveFailed: { id: 'apply.sendFailed', defaultMessage: "Couldn't send. Check your connection." },
});
const PROBLEMS = messageDescriptorMap({
  noQuestions: { id: 'apply.settings.noQuestions', defaultMessage: 'Add at least one question' },
  noText: { id: 'apply.settings.questionNoText', defaultMessage: 'Question {n} has no text' },
  noOptions: { id: 'apply.settings.questionNoOptions', defaultMessage: 'Question {n} has no options' },
});
/** Proof of work in bits. */
const APPLY_POW_LEVELS: readonly (readonly [number, MessageDescriptor])[] = [
  [14, { id: 'apply.settings.low', defaultMessage: 'Low' }],
  [16, { id: 'apply.settings.medium', defaultMessage: 'Medium' }],
  [18, { id: 'apply.settings.high', defaultMessage: 'High' }],
];
const APPLY_RETRY_CHOICES = ['0', '1', '7', '30', 'never'] as const;
const MAX_DAILY_LIMIT = 10_000;
const COPIED_MS = 1_500;
/** Shows the length of the rules from this size on. */
const LONG_RULES = 3_200;

type Section = keyof typeof SECTIONS;

/** Edits the application form of the community. Only members with the control root can publish it. */
export function ApplyFormEditor() {
  const { community, control } = useCommunityPage();
  const key = useApplyFormKey(community);
  const { data: published, isError, isFetching, refetch } = useOwnApplyForm(community, key);
  if (!community || !key) return null;
  if (isError && published === undefined) {
    return <FormUnreachable isRetrying={isFetching} onRetry={() => void refetch()} />;
  }
  if (published === undefined || !control) return <AwaitedPage />;
  return <ApplyFormDraft formKey={key} community={community} published={published} control={control} />;
}

interface ApplyFormDraftProps {
  readonly community: Community;
  readonly formKey: ApplyFormKey;
  readonly published: PublishedApplyForm | null;
  readonly control: ControlState;
}

/** Starts with the form as published when it was opened. Later versions don't change what the user is editing. */
function ApplyFormDraft({ community, control, formKey, published }: ApplyFormDraftProps) {
  const { formatMessage, locale } = useAppIntl();
  const { can } = useCommunityPage();
  const { updateMetadata } = useCommunityMetadata(community);
  const { mutateAsync: publish } = usePublishApplyForm(community, formKey);
  const [saved, setSaved] = useState(() => ({
    form: published?.descriptor,
    rules: readCommunityRules(control.metadata) ?? published?.descriptor.rules,
  }));
  const firstForm = defaultApplyForm(community.idHex, community.relays);
  const [form, setForm] = useState(saved.form ?? firstForm);
  const [rules, setRules] = useState(() => saved.rules ?? {});
  const [section, setSection] = useState<Section>('intake');
  const [wasTried, setWasTried] = useState(false);
  const { error, isRunning: isSaving, run } = useRun(formatMessage(MESSAGES.saveFailed));
  const ownLanguage = baseLanguage(locale);
  const [language, setLanguage] = useState(ownLanguage);
  const [added, setAdded] = useState(() => (isSupportedLanguage(ownLanguage) ? [ownLanguage] : []));

  const canManage = can.manageMetadata;
  const disabled = !canManage || isSaving;
  const questionTexts = form.questions.flatMap(textsOfQuestion);
  const edited: EditedLanguage = {
    language,
    languages: applyFormLanguages([...questionTexts, rules, form.message ?? {}], added),
    onChange: setLanguage,
    onAdd: canManage
      ? (code) => {
          setAdded([...added, code]);
          setLanguage(code);
        }
      : undefined,
  };
  const isChanged =
    !saved.form ||
    JSON.stringify(normalizeApplyForm(form)) !== JSON.stringify(normalizeApplyForm(saved.form)) ||
    !sameRulesTexts(rules, saved.rules);
  const problem = wasTried ? validateApplyForm(form) : undefined;

  const save = async () => {
    setWasTried(true);
    if (validateApplyForm(form)) return setSection('questions');
    const write = async (newest: ApplyForm | undefined): Promise<ApplyForm> => {
      let nextRules: ReturnType<typeof normalizeRulesTexts>;
      await updateMetadata((stored) => {
        const known = readCommunityRules(stored);
        const [before, mine, theirs] = [saved.rules, rules, known ?? newest?.rules].map(normalizeRulesTexts);
        nextRules = normalizeRulesTexts(joinTexts(before, mine, theirs));
        return sameRulesTexts(nextRules, known) ? undefined : { custom: { [RULES_CUSTOM_KEY]: nextRules } };
      });
      return {
        ...normalizeApplyForm(newest ? joinApplyForms(saved.form ?? firstForm, form, newest) : form),
        ...(nextRules && { rules: nextRules }),
        community: community.idHex,
        relays: community.relays,
      };
    };
    await run(async () => {
      const next = await publish(write);
      setSaved({ form: next, rules: next.rules });
      setForm(next);
      setRules(next.rules ?? {});
      setWasTried(false);
      toast({ title: formatMessage(MESSAGES.saved), variant: 'success' });
    });
    return undefined;
  };

  const icons = { intake: ClipboardList, questions: ListChecks, rules: ScrollText };
  const tabs = (Object.keys(SECTIONS) as Section[]).map((id) => {
    const Icon = icons[id];
    return { id, icon: <Icon aria-hidden className="size-4" />, label: formatMessage(SECTIONS[id]) };
  });
  return (
    <div className="grid grid-cols-1 gap-4">
      <PillTabs labels="always" tabs={tabs} value={section} onChange={setSection} className="-mx-1" />
      {section === 'intake' && isConfiguredCommunity(community.idHex) && !getBuildConfig('OSTREL_APPLY') && (
        <p className="text-sm text-muted-foreground">
          {formatMessage(makerOfLink(control, openDoor()) ? MESSAGES.openSite : MESSAGES.unnamed)}
        </p>
      )}
      {section === 'intake' && (
        <Intake form={form} edited={edited} disabled={disabled} onChange={setForm}>
          {saved.form && <CopyApplicationLink address={applyFormNaddr(formKey.pk, community.relays)} />}
        </Intake>
      )}
      {section === 'questions' && (
        <>
          <ApplyLanguagePicker edited={edited} texts={questionTexts} />
          <ApplyQuestionList
            questions={form.questions}
            language={language}
            disabled={disabled}
            faulty={problem && 'question' in problem ? problem.question : undefined}
            onChange={(questions) => setForm({ ...form, questions })}
          />
        </>
      )}
      {section === 'rules' && <Rules rules={rules} edited={edited} disabled={disabled} onChange={setRules} />}
      {canManage && (
        <div className="flex flex-wrap items-center gap-3">
          <Button variant="primary" busy={isSaving} disabled={!isChanged} onClick={() => void save()}>
            {formatMessage(COMMON_MESSAGES.save)}
          </Button>
          {(problem ?? error) && (
            <ErrorLine>{problem ? formatMessage(PROBLEMS[problem.kind], { n: numberOf(problem) }) : error}</ErrorLine>
          )}
        </div>
      )}
    </div>
  );
}

const numberOf = (problem: ApplyFormProblem): number => ('question' in problem ? problem.question + 1 : 0);

interface IntakeProps {
  readonly form: ApplyForm;
  readonly edited: EditedLanguage;
  readonly disabled: boolean;
  readonly onChange: (form: ApplyForm) => void;
  readonly children: React.ReactNode;
}

/** Settings for whether and how often people can apply. */
function Intake({ children, disabled, edited, form, onChange }: IntakeProps) {
  const { formatMessage } = useAppIntl();
  const id = useId();
  const { language } = edited;
  const { message = {}, ...withoutMessage } = form;
  const changeMessage = (text: string) => {
    const next = withText(message, language, text);
    onChange(Object.keys(next).length > 0 ? { ...form, message: next } : withoutMessage);
  };
  const retryLabel = (days: string) => {
    if (days === 'never') return formatMessage(MESSAGES.retryNever);
    return days === '0' ? formatMessage(MESSAGES.retryNow) : formatMessage(MESSAGES.retryDays, { days: Number(days) });
  };
  return (
    <div className="grid grid-cols-1 gap-3">
      <div className="settings-panel">
        <SettingsRow stack label={formatMessage(SECTIONS.intake)}>
          <SegmentedChoice
            label={formatMessage(SECTIONS.intake)}
            value={form.status}
            disabled={disabled}
            options={(Object.keys(STATUS) as ApplyForm['status'][]).map((value) => ({
              value,
              label: formatMessage(STATUS[value]),
            }))}
            onChange={(status) => onChange({ ...form, status })}
          />
        </SettingsRow>
        {form.status !== 'open' && (
          <div className="grid gap-2 px-4 py-3">
            <ApplyLanguagePicker edited={edited} texts={[message]} />
            <Input
              aria-label={formatMessage(MESSAGES.message)}
              placeholder={formatMessage(MESSAGES.message)}
              maxLength={MAX_MESSAGE}
              disabled={disabled}
              value={message[language] ?? ''}
              onChange={(event) => changeMessage(event.currentTarget.value)}
            />
          </div>
        )}
        <SettingsRow stack label={formatMessage(MESSAGES.protection)}>
          <SegmentedChoice
            label={formatMessage(MESSAGES.protection)}
            value={String(form.pow)}
            disabled={disabled}
            options={APPLY_POW_LEVELS.map(([bits, label]) => ({ value: String(bits), label: formatMessage(label) }))}
            onChange={(bits) => onChange({ ...form, pow: Number(bits) })}
          />
        </SettingsRow>
        <SettingsRow stack label={formatMessage(MESSAGES.retry)}>
          <SegmentedChoice
            label={formatMessage(MESSAGES.retry)}
            value={String(form.retryAfterDays ?? 'never')}
            disabled={disabled}
            options={APPLY_RETRY_CHOICES.map((value) => ({ value: value as string, label: retryLabel(value) }))}
            onChange={(days) => onChange({ ...form, retryAfterDays: days === 'never' ? null : Number(days) })}
          />
        </SettingsRow>
        <SettingsRow label={formatMessage(MESSAGES.limit)} controlId={id}>
          <NumberStepper
            id={id}
            value={form.dailyLimit}
            min={1}
            max={MAX_DAILY_LIMIT}
            step={10}
            disabled={disabled}
            onChange={(dailyLimit) => onChange({ ...form, dailyLimit })}
          />
        </SettingsRow>
      </div>
      {children}
    </div>
  );
}

function CopyApplicationLink({ address }: { readonly address: string }) {
  const { formatMessage } = useAppIntl();
  const [isCopied, setCopied] = useBriefly<true>(COPIED_MS);
  return (
    <Button
      icon={<Link className="size-4" />}
      className="justify-self-start"
      onClick={() => void copyOrToast(address).then((isDone) => isDone && setCopied(true))}
    >
      {formatMessage(isCopied ? COMMON_MESSAGES.copied : MESSAGES.copyLink)}
    </Button>
  );
}

interface RulesProps {
  readonly rules: LanguageTexts;
  readonly edited: EditedLanguage;
  readonly disabled: boolean;
  readonly onChange: (rules: LanguageTexts) => void;
}

function Rules({ disabled, edited, onChange, rules }: RulesProps) {
  const { formatMessage } = useAppIntl();
  const { language } = edited;
  const { length } = rules[language] ?? '';
  return (
    <div className="grid gap-2">
      <ApplyLanguagePicker edited={edited} texts={[rules]} />
      <Textarea
        rows={14}
        aria-label={formatMessage(SECTIONS.rules)}
        placeholder={pickApplyText(rules, language)}
        maxLength={RULES_TEXT_MAX}
        disabled={disabled}
        value={rules[language] ?? ''}
        onChange={(event) => onChange(withText(rules, language, event.currentTarget.value))}
      />
      {length > LONG_RULES && (
        <p className="text-end text-sm text-muted-foreground tabular-nums">
          {length}/{RULES_TEXT_MAX}
        </p>
      )}
    </div>
  );
}
