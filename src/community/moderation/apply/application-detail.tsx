import { ArrowLeft } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { baseLanguage } from '#src/i18n/languages.ts';
import { pickApplyText } from '#src/i18n/language-texts.ts';
import { type MessageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { ShortAge } from '#src/chat/timeline/message/row/short-age.tsx';
import { applicationTab, isApprovalOutdated } from '#src/community/admin/apply/application-queue.ts';
import { reasonMessage } from '#src/community/admin/apply/reason-texts.ts';
import type {
  ApplicationQueueEntry,
  ApplyFormKey,
  PublishedApplyForm,
  Review,
} from '#src/community/admin/apply/types.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { ApplicationSignals } from './application-signals.tsx';
import { DeclineApplicationDialog } from './decline-application-dialog.tsx';
import { shownAnswer } from './shown-answer.ts';
import { useApplicationDecisions } from './use-application-queue.ts';

const MESSAGES = messageDescriptorMap({
  approve: { id: 'apply.approve', defaultMessage: 'Approve' },
  reject: { id: 'apply.reject', defaultMessage: 'Decline' },
  spam: { id: 'apply.spam', defaultMessage: 'Spam' },
  claim: { id: 'apply.claim', defaultMessage: 'Take' },
  spamSame: { id: 'apply.spamSame', defaultMessage: 'Spam all same ({count})' },
  claimedBy: { id: 'apply.claimedBy', defaultMessage: 'Reviewing: {name}' },
  decidedBy: {
    id: 'apply.decidedBy',
    defaultMessage: '{verdict, select, approve {Approved} reject {Declined} other {Spam}} · {name}',
  },
  revision: {
    id: 'apply.revision',
    defaultMessage: 'Re-review: {verdict, select, approve {approved} reject {declined} other {spam}} · {name}',
  },
});

export interface ApplicationDetailProps {
  readonly entry: ApplicationQueueEntry;
  readonly entries: readonly ApplicationQueueEntry[];
  /** Everyone with the same answer, including the applicant. Empty if there is no one else. */
  readonly sameAnswer: readonly Pubkey[];
  readonly source: {
    readonly community: Community | undefined;
    readonly formKey: ApplyFormKey;
    readonly form: PublishedApplyForm;
  };
  /** Set if the details replace the list. */
  readonly onBack: (() => void) | undefined;
  readonly onStep: (delta: 1 | -1) => void;
}

export function ApplicationDetail(props: ApplicationDetailProps) {
  const { entries, entry, onBack, onStep, sameAnswer, source } = props;
  const { formatMessage, locale } = useAppIntl();
  const { control, members } = useCommunityPage();
  const { approve, claim, reject, spam } = useApplicationDecisions(source);
  const [isDeclining, setDeclining] = useState(false);
  const { applicant, content, createdAt, decision, revisions } = entry;
  const isBanned = control?.banned.has(applicant) ?? false;
  const actions = [claim, approve, reject, spam];
  const isBusy = actions.some(({ isPending }) => isPending);
  // A person approved before the keys changed needs a new invite if they haven't joined yet.
  const isRenewable = isApprovalOutdated(entry, source.formKey.pk) && !members.includes(applicant);
  const canApprove = !isBanned && !isBusy && (decision?.verdict !== 'approve' || isRenewable);
  /** `aria-disabled` keeps the focus on the pressed button. */
  const whenIdle = (act: () => void) => ({ 'aria-disabled': isBusy, onClick: () => !isBusy && act() });
  // Only the latest action's error is relevant.
  const [latest] = actions.toSorted((a, b) => b.submittedAt - a.submittedAt);
  const error = latest?.error;
  const others = new Set(sameAnswer.filter((other) => other !== applicant));
  const same = entries.filter((other) => others.has(other.applicant) && applicationTab(other) !== 'spam');
  const answers = new Map(Object.entries(content.answers));

  useLetterKeys({
    j: () => onStep(1),
    k: () => onStep(-1),
    a: () => canApprove && approve.mutate(entry),
    r: () => !isBusy && setDeclining(true),
    s: () => !isBusy && spam.mutate([entry]),
  });
  return (
    <article className="grid min-w-0 flex-1 grid-cols-1 gap-4">
      <header className="flex flex-wrap items-center gap-x-2.5">
        {onBack && (
          <IconButton label={formatMessage(COMMON_MESSAGES.back)} onClick={onBack}>
            <ArrowLeft />
          </IconButton>
        )}
        <PersonAvatar pubkey={applicant} className="size-9 flex-none" />
        <h3 className="min-w-0 truncate text-lg font-semibold">
          <UserName pubkey={applicant} />
        </h3>
        <span className="ms-auto flex-none text-sm text-muted-foreground">
          {content.lang.toUpperCase()} <ShortAge since={createdAt} />
        </span>
      </header>
      <dl className="grid grid-cols-1 gap-3">
        {source.form.descriptor.questions.map((question) => (
          <div key={question.id}>
            <dt className="text-sm text-muted-foreground">{pickApplyText(question.text, baseLanguage(locale))}</dt>
            <dd className="wrap-anywhere whitespace-pre-line">
              {shownAnswer(question, answers.get(question.id), baseLanguage(locale)) || '—'}
            </dd>
          </div>
        ))}
      </dl>
      <ApplicationSignals entry={entry} duplicates={others.size} isBanned={isBanned} />
      {entry.claim && !decision && <ReviewerLine pubkey={entry.claim.by} message={MESSAGES.claimedBy} />}
      {decision && <DecisionLine decision={decision} />}
      {revisions.map(({ at, by, verdict }) => (
        <ReviewerLine key={`${by}${at}`} pubkey={by} message={MESSAGES.revision} verdict={verdict} />
      ))}
      {error && <ErrorLine>{error.message}</ErrorLine>}
      <div className="bottom-0 flex flex-wrap gap-2 bg-background py-2 tall:sticky">
        <Button
          variant="primary"
          busy={approve.isPending}
          aria-disabled={!canApprove}
          onClick={() => canApprove && approve.mutate(entry)}
        >
          {formatMessage(MESSAGES.approve)}
        </Button>
        <Button {...whenIdle(() => setDeclining(true))}>{formatMessage(MESSAGES.reject)}</Button>
        <Button {...whenIdle(() => spam.mutate([entry]))}>{formatMessage(MESSAGES.spam)}</Button>
        {!decision && !entry.claim && (
          <Button {...whenIdle(() => claim.mutate(entry))}>{formatMessage(MESSAGES.claim)}</Button>
        )}
        {same.length > 0 && (
          <Button {...whenIdle(() => spam.mutate([entry, ...same]))}>
            {formatMessage(MESSAGES.spamSame, { count: same.length + 1 })}
          </Button>
        )}
      </div>
      {isDeclining && (
        <DeclineApplicationDialog
          isRunning={reject.isPending}
          error={reject.error?.message}
          onClose={() => setDeclining(false)}
          onConfirm={(reason, comment) =>
            reject.mutate({ entry, reason, comment }, { onSuccess: () => setDeclining(false) })
          }
        />
      )}
    </article>
  );
}

interface ReviewerLineProps {
  readonly pubkey: Pubkey;
  /** With a `name` placeholder. */
  readonly message: MessageDescriptor;
  readonly verdict?: Review['verdict'];
}

function ReviewerLine({ message, pubkey, verdict }: ReviewerLineProps) {
  const { formatMessage } = useAppIntl();
  const name = useDisplayName(pubkey, useAuthor(pubkey).data?.metadata);
  return <p className="text-sm text-muted-foreground">{formatMessage(message, { name, verdict })}</p>;
}

function DecisionLine({ decision }: { readonly decision: Review }) {
  const { formatMessage } = useAppIntl();
  const { by, comment, reason, verdict } = decision;
  const remarks = [reason && formatMessage(reasonMessage(reason)), comment].filter(Boolean);
  return (
    <div>
      <ReviewerLine pubkey={by} message={MESSAGES.decidedBy} verdict={verdict} />
      {remarks.length > 0 && <p className="text-sm wrap-anywhere">{remarks.join(' · ')}</p>}
    </div>
  );
}

/** Elements in which letter keys enter text or select a menu item. */
const TAKES_LETTERS =
  'input, textarea, [contenteditable=""], [contenteditable="true"], [role$="dialog"], [role="menu"], [role="listbox"]';

/** Keyboard shortcuts for staff with many applications. */
function useLetterKeys(actions: Readonly<Record<string, () => unknown>>): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    if (event.metaKey || event.ctrlKey || event.altKey || event.defaultPrevented) return;
    const target = event.target instanceof Element ? event.target : undefined;
    if (target?.closest(TAKES_LETTERS)) return;
    const key = event.key.toLowerCase();
    if (!Object.hasOwn(actions, key)) return;
    event.preventDefault();
    actions[key]?.();
  });
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => press(event);
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, []);
}
