import { useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useUncoverPage } from '#src/core/sync/page-cover.ts';
import { baseLanguage } from '#src/i18n/languages.ts';
import { pickApplyText } from '#src/i18n/language-texts.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { mayApplyAgain } from '#src/community/admin/apply/applications.ts';
import { reasonMessage } from '#src/community/admin/apply/reason-texts.ts';
import type {
  ApplicantState,
  Application,
  Decision,
  DecisionPayload,
  PublishedApplyForm,
} from '#src/community/admin/apply/types.ts';
import { useApplyForm, useMyApplication, useSubmitApplication } from '#src/community/admin/apply/use-application.ts';
import { useInviteAfterApproval } from '#src/community/admin/apply/use-invite-after-approval.ts';
import { OtherAccounts } from '#src/community/moderation/standing/other-accounts.tsx';
import { ThresholdPage } from '#src/community/moderation/standing/threshold-page.tsx';
import { useCommunityList } from '#src/community/sync/list/use-community-list.ts';
import { ApplyQuestionnaire } from './apply-questionnaire.tsx';
import { SaveKeyButton } from './save-key.tsx';
import { forgetAnswers } from './use-answers.ts';

const MESSAGES = messageDescriptorMap({
  loadFailed: { id: 'apply.loadFailed', defaultMessage: "Couldn't load the application form" },
  approved: { id: 'apply.approved', defaultMessage: 'Approved. Joining…' },
  askForInvite: {
    id: 'apply.approved.noInviter',
    defaultMessage: 'Somebody inside can send you an invite link.',
  },
  unvouched: {
    id: 'apply.approved.unvouched',
    defaultMessage:
      'Nobody who runs this community has signed for your invite yet, so it could lead into a copy of it. OSTREL keeps looking. Join now only if you trust whoever has approved you.',
  },
  joinAnyway: { id: 'apply.approved.joinAnyway', defaultMessage: 'I trust them, join' },
  sent: { id: 'apply.sent.title', defaultMessage: 'Application sent' },
  expect: { id: 'apply.sent.expect', defaultMessage: 'We usually reply within a day.' },
  withdraw: { id: 'apply.sent.withdraw', defaultMessage: 'Withdraw' },
  paused: { id: 'apply.paused', defaultMessage: 'Applications are paused' },
  closed: { id: 'apply.closed', defaultMessage: 'Applications are closed' },
});
const REJECTED = messageDescriptorMap({
  title: { id: 'apply.rejected.title', defaultMessage: 'Application declined' },
  again: { id: 'apply.rejected.again', defaultMessage: 'Apply again' },
  never: { id: 'apply.rejected.never', defaultMessage: "You can't apply again." },
  retryAt: { id: 'apply.rejected.retryAt', defaultMessage: 'You can apply again from {date}.' },
});

/** Shown instead of a community that requires an application: the form or the state of the user's application. */
export function ApplyGate({ communityId }: { readonly communityId: string }) {
  const { formatMessage } = useAppIntl();
  const form = useApplyForm(communityId);
  const state = useStanding(communityId, form.data);
  const isLoading = form.data ? !state : form.isLoading;
  useUncoverPage(!isLoading);
  if (form.data && state) return <ApplyState communityId={communityId} published={form.data} state={state} />;
  return (
    <ThresholdPage title={formatMessage(isLoading ? COMMON_MESSAGES.loading : MESSAGES.loadFailed)}>
      {isLoading ? (
        <Spinner className="mt-8 size-6" />
      ) : (
        <div className="mt-8 grid w-full gap-2.5">
          <Button variant="primary" size="large" busy={form.isFetching} onClick={() => void form.refetch()}>
            {formatMessage(COMMON_MESSAGES.retry)}
          </Button>
          <OtherAccounts />
        </div>
      )}
    </ThresholdPage>
  );
}

/** The effective state of the user's application; `undefined` until it is known. */
function useStanding(communityId: string, form: PublishedApplyForm | null | undefined): ApplicantState | undefined {
  const { user } = useCurrentUser();
  const { data: communities } = useCommunityList();
  const { data: state } = useMyApplication(form, true);
  // This signer can't encrypt an application. The user gets an error message when trying.
  if (user && !user.signer.nip44) return { kind: 'none' };
  if (state?.kind !== 'approved' && state?.kind !== 'pending') return state;
  // Otherwise, a user who has left the community would rejoin immediately or wait for that.
  const left = communities?.list.tombstones.find(({ community_id }) => community_id === communityId);
  return left && left.removed_at >= state.application.createdAt * 1000 ? { kind: 'none' } : state;
}

interface ApplyStateProps {
  readonly communityId: string;
  readonly published: PublishedApplyForm;
  readonly state: ApplicantState;
}

function ApplyState({ communityId, published, state }: ApplyStateProps) {
  const { formatMessage, locale } = useAppIntl();
  const language = baseLanguage(locale);
  /** The application being edited: a new one, or one that was already sent. */
  const [written, setWritten] = useState<'new' | Application>();
  const { error, isPending: isSending, mutate: submit, reset } = useSubmitApplication(published);
  const { message, status } = published.descriptor;
  const finish = () => {
    forgetAnswers();
    setWritten(undefined);
  };
  const write = (application: 'new' | Application | undefined) => {
    reset();
    setWritten(application);
  };

  if (state.kind === 'approved') return <ApplyApprovedScreen communityId={communityId} decision={state.decision} />;
  // A withdrawn application may have been rejected anyway.
  const isBlocked = state.kind === 'none' && !mayApplyAgain(state.blockedUntil, nowSeconds());
  if (written || (state.kind === 'none' && status === 'open' && !isBlocked)) {
    const replaced = written === 'new' ? undefined : written;
    return (
      <ApplyQuestionnaire
        key={replaced?.id}
        form={published.descriptor}
        language={language}
        initial={replaced}
        isSending={isSending}
        error={error?.message}
        onSubmit={(answers, name) => submit({ answers, lang: language, name, replaced }, { onSuccess: finish })}
        onCancel={replaced && (() => write(undefined))}
      />
    );
  }
  if (isBlocked) return <RejectedScreen refusal={{ retryAfter: state.blockedUntil ?? null }} onRetry={undefined} />;
  if (state.kind === 'none') {
    return (
      <ThresholdPage title={formatMessage(status === 'paused' ? MESSAGES.paused : MESSAGES.closed)}>
        <p role="status" className="mb-8 text-balance text-muted-foreground">
          {pickApplyText(message, language)}
        </p>
        <OtherAccounts />
      </ThresholdPage>
    );
  }
  if (state.kind === 'rejected') {
    const { content } = state.decision;
    return <RejectedScreen refusal={content} onRetry={status === 'open' ? () => write('new') : undefined} />;
  }
  const { application } = state;
  const withdraw = () =>
    submit({ answers: application.content.answers, lang: language, replaced: application, withdrawn: true });
  return (
    <ThresholdPage title={formatMessage(MESSAGES.sent)}>
      <p role="status" className="text-balance text-muted-foreground">
        {formatMessage(MESSAGES.expect)}
      </p>
      <div className="my-8 flex w-full flex-wrap gap-2.5 *:flex-1">
        <Button disabled={isSending} onClick={() => write(application)}>
          {formatMessage(COMMON_MESSAGES.edit)}
        </Button>
        <Button busy={isSending} onClick={withdraw}>
          {formatMessage(MESSAGES.withdraw)}
        </Button>
      </div>
      <SaveKeyButton />
      <OtherAccounts />
    </ThresholdPage>
  );
}

interface ApplyApprovedScreenProps {
  readonly communityId: string;
  readonly decision: Decision;
}

/** Joining replaces this screen with the community. */
function ApplyApprovedScreen({ communityId, decision }: ApplyApprovedScreenProps) {
  const { formatMessage } = useAppIntl();
  const { failed, joinAnyway } = useInviteAfterApproval(communityId, decision);
  const news = joinAnyway ? formatMessage(MESSAGES.unvouched) : failed;
  const line = decision.content.inviter ? news : formatMessage(MESSAGES.askForInvite);
  return (
    <ThresholdPage title={formatMessage(MESSAGES.approved)}>
      <p role="status" className="text-balance text-muted-foreground">
        {line}
      </p>
      {joinAnyway && (
        <Button className="mt-8" onClick={joinAnyway}>
          {formatMessage(MESSAGES.joinAnyway)}
        </Button>
      )}
      <Spinner className="my-8 size-6" />
      <OtherAccounts />
    </ThresholdPage>
  );
}

interface RejectedScreenProps {
  readonly refusal: Pick<DecisionPayload, 'comment' | 'reason' | 'retryAfter'>;
  /** Omitted while applications are closed. */
  readonly onRetry: (() => void) | undefined;
}

function RejectedScreen({ refusal, onRetry }: RejectedScreenProps) {
  const { formatMessage, locale } = useAppIntl();
  const { comment, reason, retryAfter } = refusal;
  const mayRetry = mayApplyAgain(retryAfter, nowSeconds());
  const dateOf = (seconds: number) => new Date(seconds * 1000).toLocaleDateString(locale, { dateStyle: 'medium' });
  return (
    <ThresholdPage title={formatMessage(REJECTED.title)}>
      {reason && (
        <p role="status" className="text-balance text-muted-foreground">
          {formatMessage(reasonMessage(reason))}
        </p>
      )}
      {comment && <p className="mt-3 wrap-anywhere whitespace-pre-line">{comment}</p>}
      {!mayRetry && (
        <p className="mt-3">
          {typeof retryAfter === 'number'
            ? formatMessage(REJECTED.retryAt, { date: dateOf(retryAfter) })
            : formatMessage(REJECTED.never)}
        </p>
      )}
      <div className="mt-8 grid w-full justify-items-center gap-2.5">
        {mayRetry && onRetry && (
          <Button variant="primary" size="large" className="w-full" onClick={onRetry}>
            {formatMessage(REJECTED.again)}
          </Button>
        )}
        <OtherAccounts />
      </div>
    </ThresholdPage>
  );
}
