import { UserRoundX } from 'lucide-react';
import { useState } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { useRun } from '#src/shell/ui/use-run.ts';
import type { KickOutcome, KickRequest } from '../actions/kick-members.ts';
import { ActionDialog } from './action-dialog.tsx';
import { TargetList } from './target-list.tsx';

const MESSAGES = messageDescriptorMap({
  titleOne: { id: 'kickMembersDialog.titleOne', defaultMessage: 'Kick member' },
  titleMany: { id: 'kickMembersDialog.titleMany', defaultMessage: 'Kick members' },
  headingOne: { id: 'kickMembersDialog.headingOne', defaultMessage: 'kick member?' },
  headingMany: { id: 'kickMembersDialog.headingMany', defaultMessage: 'kick {count} members?' },
  description: {
    id: 'kickMembersDialog.description',
    defaultMessage:
      "A kick removes them from the member list but doesn't block them. They can rejoin from an invite, so use Ban to keep someone out.",
  },
  skipped: {
    id: 'kickMembersDialog.skipped',
    defaultMessage:
      "{count, plural, one {# selected member is skipped. You don't outrank them.} other {# selected members are skipped. You don't outrank them.}}",
  },
  error: { id: 'kickMembersDialog.error', defaultMessage: "Couldn't kick." },
  progress: { id: 'kickMembersDialog.progress', defaultMessage: 'Kicking {current} of {total}…' },
  failures: {
    id: 'kickMembersDialog.failures',
    defaultMessage: "{count, plural, one {# kick didn't land:} other {# kicks didn't land:}}",
  },
  kicking: { id: 'kickMembersDialog.kicking', defaultMessage: 'Kicking' },
  retryFailed: { id: 'kickMembersDialog.retryFailed', defaultMessage: 'Retry failed' },
  kickMany: { id: 'kickMembersDialog.kickMany', defaultMessage: 'Kick {count} members' },
});

const KEPT_ROLES = messageDescriptorMap({
  all: {
    id: 'kickMembersDialog.keepRoles',
    defaultMessage:
      'They keep their roles, so they stay on the member list until somebody who manages roles takes these.',
  },
  some: {
    id: 'kickMembersDialog.someKeepRoles',
    defaultMessage:
      '{count, plural, one {# of them keeps their roles, and so stays} other {# of them keep their roles, and so stay}} on the member list until somebody who manages roles takes these.',
  },
});

/** Says that members stay on the list because the actor can't remove their roles. `undefined` if none does. */
export const keptRolesText = (keeping: number, total: number): string | undefined =>
  keeping > 0 ? translate(keeping < total ? KEPT_ROLES.some : KEPT_ROLES.all, { count: keeping }) : undefined;

export interface KickMembersDialogProps {
  readonly targets: readonly Pubkey[];
  /** Selected members that the actor may not kick. */
  readonly ineligible?: readonly Pubkey[];
  /** How many targets keep their roles. */
  readonly keepingRoles?: number;
  readonly onClose: () => void;
  readonly onConfirm: (request: KickRequest) => Promise<KickOutcome>;
}

/** After a partial failure, stays open to retry the remaining members. */
export function KickMembersDialog(props: KickMembersDialogProps) {
  const { ineligible = [], keepingRoles = 0, onClose, onConfirm, targets } = props;
  const { formatMessage } = useAppIntl();
  const { error, isRunning, run } = useRun(formatMessage(MESSAGES.error));
  const [progress, setProgress] = useState({ done: 0, total: 0 });
  const [failures, setFailures] = useState<KickOutcome['failed']>([]);
  const count = targets.length;
  const isMany = count > 1;
  const hasFailures = failures.length > 0;
  const confirm = async () => {
    // A retry only includes the members for whom it failed.
    const members = hasFailures ? failures.map(({ target }) => target) : targets;
    setProgress({ done: 0, total: members.length });
    await run(async () => {
      const { failed } = await onConfirm({
        targets: members,
        onProgress: (done, total) => setProgress({ done, total }),
      });
      setFailures(failed);
      if (failed.length === 0) onClose();
    });
  };
  return (
    <ActionDialog
      tone="destructive"
      icon={<UserRoundX />}
      title={formatMessage(isMany ? MESSAGES.titleMany : MESSAGES.titleOne)}
      heading={isMany ? formatMessage(MESSAGES.headingMany, { count }) : formatMessage(MESSAGES.headingOne)}
      description={keptRolesText(keepingRoles, targets.length) ?? formatMessage(MESSAGES.description)}
      confirmLabel={confirmLabel()}
      error={error}
      isRunning={isRunning}
      isDone={hasFailures}
      isCloseDisabled={isRunning}
      onClose={onClose}
      onConfirm={() => void confirm()}
    >
      <TargetList targets={targets} />
      {ineligible.length > 0 && (
        <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.skipped, { count: ineligible.length })}</p>
      )}
      {isRunning && (
        <p role="status" className="flex items-center gap-2 text-sm">
          <Spinner className="size-4" />
          {formatMessage(MESSAGES.progress, {
            current: Math.min(progress.done + 1, progress.total),
            total: progress.total,
          })}
        </p>
      )}
      {hasFailures && !isRunning && (
        <div className="grid gap-1 text-sm">
          <ErrorLine>{formatMessage(MESSAGES.failures, { count: failures.length })}</ErrorLine>
          <ul className="max-h-32 overflow-y-auto">
            {failures.map(({ message, target }) => (
              <li key={target}>
                <strong>
                  <UserName pubkey={target} />
                </strong>{' '}
                {message}
              </li>
            ))}
          </ul>
        </div>
      )}
    </ActionDialog>
  );

  function confirmLabel(): string {
    if (isRunning) return formatMessage(MESSAGES.kicking);
    if (hasFailures) return formatMessage(MESSAGES.retryFailed);
    return isMany ? formatMessage(MESSAGES.kickMany, { count }) : formatMessage(MESSAGES.titleOne);
  }
}
