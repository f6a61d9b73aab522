import { Ban, Check, Circle, Clock, type LucideIcon, X } from 'lucide-react';
import { useState } from 'react';
import { nowSeconds } from '#src/core/clock.ts';
import { formatShortAge } from '#src/core/time-format.ts';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { type MessageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import {
  type CiOutcome,
  ciOverallOutcome,
  type CiRun,
  ciRunOutcome,
  ciSummary,
  ciWorkflowName,
  type CiWorkflowGroup,
  groupCiRunsByWorkflow,
} from '../model/ci-runs.ts';
import { CiJobLog } from './ci-job-log.tsx';
import { GitRow } from './git-row.tsx';

const MESSAGES = messageDescriptorMap({
  runSentence: {
    id: 'gitTimeline.ci.runSentence',
    defaultMessage:
      '<name>{workflow}</name> {outcome}{hasCommit, select, yes { on <mono>{commit}</mono>} other {}}{hasTime, select, yes { · {time}} other {}} · reported by {actor}',
  },
  showRuns: { id: 'gitTimeline.ci.showRuns', defaultMessage: 'Show CI runs' },
  hideRuns: { id: 'gitTimeline.ci.hideRuns', defaultMessage: 'Hide CI runs' },
  workflowLatest: {
    id: 'gitTimeline.ci.workflowLatest',
    defaultMessage: '<name>{workflow}</name> {outcome} · latest of {count, plural, one {# run} other {# runs}}',
  },
  groupSummary: {
    id: 'gitTimeline.ci.groupSummary',
    defaultMessage: '<name>CI</name> · {count, plural, one {# run} other {# runs}} · {summary}',
  },
  failing: { id: 'gitTimeline.ci.failingCount', defaultMessage: '{count, plural, other {# failing}}' },
  running: { id: 'gitTimeline.ci.runningCount', defaultMessage: '{count, plural, other {# running}}' },
  passing: { id: 'gitTimeline.ci.passingCount', defaultMessage: '{count, plural, other {# passing}}' },
  workflowCount: {
    id: 'gitTimeline.ci.workflowCount',
    defaultMessage: '{count, plural, one {# workflow} other {# workflows}}',
  },
  beforeThat: { id: 'gitTimeline.ci.beforeThat', defaultMessage: 'before that' },
});

const OUTCOMES: Readonly<Record<CiOutcome, readonly [LucideIcon, tone: string, MessageDescriptor]>> = {
  success: [Check, 'text-success', { id: 'gitTimeline.ci.success', defaultMessage: 'succeeded' }],
  failure: [X, 'text-destructive', { id: 'gitTimeline.ci.failure', defaultMessage: 'failed' }],
  timed_out: [Clock, 'text-destructive', { id: 'gitTimeline.ci.timedOut', defaultMessage: 'timed out' }],
  startup_failure: [X, 'text-destructive', { id: 'gitTimeline.ci.startupFailure', defaultMessage: 'failed to start' }],
  cancelled: [Ban, '', { id: 'gitTimeline.ci.cancelled', defaultMessage: 'was cancelled' }],
  skipped: [Ban, '', { id: 'gitTimeline.ci.skipped', defaultMessage: 'was skipped' }],
  queued: [Clock, '', { id: 'gitTimeline.ci.queued', defaultMessage: 'is queued' }],
  in_progress: [Circle, '', { id: 'gitTimeline.ci.inProgress', defaultMessage: 'is running' }],
  neutral: [Circle, '', { id: 'gitTimeline.ci.finished', defaultMessage: 'finished' }],
};
const MAX_HISTORY = 12;

/** Consecutive builds and tests. Several are collapsed into one line. */
export function CiRunsEntry({ runs }: { readonly runs: readonly CiRun[] }) {
  const { formatMessage, locale } = useAppIntl();
  const [isOpen, setOpen] = useState(false);
  const groups = groupCiRunsByWorkflow(runs);
  const [group] = groups;
  if (!group) return null;
  if (runs.length === 1) {
    return (
      <GitRow icon={<OutcomeIcon outcome={ciRunOutcome(group.latest)} />} details={<JobLogs run={group.latest} />}>
        <RunSentence run={group.latest} />
      </GitRow>
    );
  }
  const counts = ciSummary(groups);
  const parts = (['failing', 'running', 'passing'] as const).flatMap((state) =>
    counts[state] > 0 ? formatMessage(MESSAGES[state], { count: counts[state] }) : [],
  );
  const summary =
    parts.length > 0
      ? new Intl.ListFormat(locale, { type: 'unit', style: 'short' }).format(parts)
      : formatMessage(MESSAGES.workflowCount, { count: groups.length });
  return (
    <GitRow
      icon={<OutcomeIcon outcome={ciOverallOutcome(groups)} />}
      tip={formatMessage(isOpen ? MESSAGES.hideRuns : MESSAGES.showRuns)}
      isOpen={isOpen}
      onClick={() => setOpen(!isOpen)}
      details={isOpen && groups.map((each) => <WorkflowRuns key={each.name} group={each} />)}
    >
      {groups.length === 1 ? (
        <AppMessage
          {...MESSAGES.workflowLatest}
          values={{
            name: emphasised,
            workflow: group.name,
            outcome: formatMessage(OUTCOMES[ciRunOutcome(group.latest)][2]),
            count: runs.length,
          }}
        />
      ) : (
        <AppMessage {...MESSAGES.groupSummary} values={{ name: emphasised, count: runs.length, summary }} />
      )}
    </GitRow>
  );
}

const emphasised = (parts: React.ReactNode[]) => <span className="font-medium text-foreground">{parts}</span>;
const monospaced = (parts: React.ReactNode[]) => <code>{parts}</code>;

function RunSentence({ run, withTime = false }: { readonly run: CiRun; readonly withTime?: boolean }) {
  const { formatMessage } = useAppIntl();
  return (
    <AppMessage
      {...MESSAGES.runSentence}
      values={{
        name: emphasised,
        mono: monospaced,
        workflow: ciWorkflowName(run),
        outcome: formatMessage(OUTCOMES[ciRunOutcome(run)][2]),
        hasCommit: run.commit ? 'yes' : 'no',
        commit: shortCommit(run),
        hasTime: withTime ? 'yes' : 'no',
        time: formatShortAge(run.createdAt, nowSeconds()),
        actor: <UserName pubkey={run.author} />,
      }}
    />
  );
}

const shortCommit = ({ commit = '' }: CiRun): string => commit.slice(0, 7);

function WorkflowRuns({ group: { latest, runs } }: { readonly group: CiWorkflowGroup }) {
  const { formatMessage } = useAppIntl();
  const earlier = runs.slice(1);
  return (
    <div className="grid grid-cols-1 gap-1 text-sm text-muted-foreground">
      <p className="flex items-start gap-1.5">
        <OutcomeIcon outcome={ciRunOutcome(latest)} />
        <span className="min-w-0 wrap-anywhere">
          <RunSentence run={latest} withTime />
        </span>
      </p>
      {earlier.length > 0 && (
        <p className="flex flex-wrap items-center gap-1 ps-5.5 text-xs">
          {formatMessage(MESSAGES.beforeThat)}
          {earlier.slice(0, MAX_HISTORY).map((run) => (
            <EarlierRun key={run.id} run={run} />
          ))}
          {earlier.length > MAX_HISTORY && <span className="num">+{earlier.length - MAX_HISTORY}</span>}
        </p>
      )}
      <JobLogs run={latest} />
    </div>
  );
}

function EarlierRun({ run }: { readonly run: CiRun }) {
  const { formatMessage } = useAppIntl();
  const outcome = ciRunOutcome(run);
  const parts = [shortCommit(run), formatMessage(OUTCOMES[outcome][2]), formatShortAge(run.createdAt, nowSeconds())];
  const text = parts.filter(Boolean).join(' · ');
  return (
    <span role="img" aria-label={text} data-tip={text}>
      <OutcomeIcon outcome={outcome} />
    </span>
  );
}

function OutcomeIcon({ outcome }: { readonly outcome: CiOutcome }) {
  const [Icon, tone] = OUTCOMES[outcome];
  if (outcome === 'in_progress') return <Spinner className="mt-0.5 size-4 flex-none" />;
  return <Icon aria-hidden className={`mt-0.5 size-4 flex-none ${tone}`} />;
}

const JobLogs = ({ run }: { readonly run: CiRun }) =>
  run.jobs.map(
    ({ job, result }) => result && (result.logs || result.content.trim()) && <CiJobLog key={job} result={result} />,
  );
