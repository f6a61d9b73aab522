import { Ban, Check, Circle } from 'lucide-react';
import { useState } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { STUCK, useRun } from '#src/shell/ui/use-run.ts';
import type { RefoundProgress as Progress } from '#src/community/sync/rekey/types.ts';
import type { BanPhase, BanRequest } from '../actions/ban-members.ts';
import { DOOR_CLOSES } from '../invites/door-closes.ts';
import { ActionDialog } from './action-dialog.tsx';
import { RefoundProgress } from './refound-progress.tsx';
import { TargetList } from './target-list.tsx';
import { useMemberListing } from './use-member-listing.tsx';

const MESSAGES = messageDescriptorMap({
  titleOne: { id: 'banMemberDialog.titleOne', defaultMessage: 'Ban member' },
  titleMany: { id: 'banMemberDialog.titleMany', defaultMessage: 'Ban members' },
  headingOne: { id: 'banMemberDialog.headingOne', defaultMessage: 'ban member?' },
  headingMany: { id: 'banMemberDialog.headingMany', defaultMessage: 'ban {count} members?' },
  description: {
    id: 'banMemberDialog.description',
    defaultMessage: 'They will be removed and silenced for everyone in this community.',
  },
  skipped: {
    id: 'banMemberDialog.skipped',
    defaultMessage:
      "{count, plural, one {# selected member is} other {# selected members are}} skipped. You don't outrank them.",
  },
  keysStay: {
    id: 'banMemberDialog.keysStay',
    defaultMessage:
      "People come in by invite links here, so the community keeps its keys: whoever is banned can't write any more and loses its private channels, but can still read the others.",
  },
  readsOn: {
    id: 'banMemberDialog.readsOn',
    defaultMessage:
      '{count, plural, one {Until this has ended, the banned member still reads what is written.} other {Until this has ended, the banned members still read what is written.}}',
  },
  slow: {
    id: 'banMemberDialog.slow',
    defaultMessage:
      'This takes its time: relays take only so many messages a minute, and your signer may be slow. You can close this. The ban goes on while the app is open, or else the next time you open it.',
  },
  listing: {
    id: 'banMemberDialog.listing',
    defaultMessage:
      'The member list is still coming in. You can close this. The ban goes on while the app is open, or else the next time you open it.',
  },
  error: { id: 'banMemberDialog.error', defaultMessage: "Couldn't ban." },
  banning: { id: 'banMemberDialog.banning', defaultMessage: 'Banning' },
  confirmMany: { id: 'banMemberDialog.confirmMany', defaultMessage: 'Ban {count} members' },
});
const STEPS = messageDescriptorMap({
  blockingMember: { id: 'banMemberDialog.step.blockingMember', defaultMessage: 'Blocking member' },
  blockingMembers: { id: 'banMemberDialog.step.blockingMembers', defaultMessage: 'Blocking members' },
  removingRoles: { id: 'banMemberDialog.step.removingRoles', defaultMessage: 'Removing their roles' },
  removingRolesProgress: {
    id: 'banMemberDialog.step.removingRolesProgress',
    defaultMessage: 'Removing their roles ({done}/{total})',
  },
  lockingOut: { id: 'banMemberDialog.step.lockingOut', defaultMessage: 'Locking them out' },
});

const BAN_STEP_ORDER: Readonly<Record<BanPhase, number>> = { members: 0, silence: 1, roles: 2, rekey: 3 };

export interface BanMemberDialogProps {
  readonly targets: readonly Pubkey[];
  /** Users who were selected too, but rank too high to be banned. */
  readonly ineligible?: readonly Pubkey[];
  /** Whether the community gets new keys. */
  readonly willRotate: boolean;
  /** Whether it keeps its keys, because invite links of others could bring anyone back. */
  readonly keepsKeys?: boolean;
  /** Whether the ban ends the invite link that is open to everyone. */
  readonly closesDoor?: boolean;
  readonly onClose: () => void;
  readonly onConfirm: (request: BanRequest) => Promise<void>;
}

/** Closing the dialog doesn't stop the ban. */
export function BanMemberDialog({
  closesDoor = false,
  ineligible = [],
  keepsKeys = false,
  onClose,
  onConfirm,
  targets,
  willRotate,
}: BanMemberDialogProps) {
  const { formatMessage } = useAppIntl();
  const { error, isRunning, isStuck, run } = useRun(formatMessage(MESSAGES.error));
  const [phase, setPhase] = useState<BanPhase>('silence');
  const [strip, setStrip] = useState({ done: 0, total: 0 });
  const [rekey, setRekey] = useState<Progress>();
  const count = targets.length;
  const isMany = count > 1;
  const isRekeying = isRunning && phase === 'rekey';
  const isListing = isRunning && phase === 'members';
  const listing = useMemberListing(isListing);
  const confirm = async () => {
    setPhase(willRotate ? 'members' : 'silence');
    setRekey(undefined);
    const failure = await run(() =>
      onConfirm({
        targets,
        onPhase: setPhase,
        listing: listing.begin(),
        onStripProgress: (done, total) => setStrip({ done, total }),
        onRekeyProgress: setRekey,
      }),
    );
    if (failure === undefined) onClose();
  };
  const steps: readonly (readonly [BanPhase, string])[] = [
    ...(willRotate ? ([['members', listing.step]] as const) : []),
    ['silence', formatMessage(isMany ? STEPS.blockingMembers : STEPS.blockingMember)],
    ['roles', strip.total > 1 ? formatMessage(STEPS.removingRolesProgress, strip) : formatMessage(STEPS.removingRoles)],
    ...(willRotate ? ([['rekey', formatMessage(STEPS.lockingOut)]] as const) : []),
  ];
  return (
    <ActionDialog
      tone="destructive"
      icon={<Ban />}
      title={formatMessage(isMany ? MESSAGES.titleMany : MESSAGES.titleOne)}
      heading={isMany ? formatMessage(MESSAGES.headingMany, { count }) : formatMessage(MESSAGES.headingOne)}
      description={formatMessage(MESSAGES.description)}
      confirmLabel={confirmLabel()}
      error={error}
      isRunning={isRunning}
      isDone={isStuck}
      isCloseDisabled={isRunning && !isStuck}
      onClose={onClose}
      onConfirm={() => void confirm()}
    >
      <TargetList targets={targets} />
      {ineligible.length > 0 && (
        <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.skipped, { count: ineligible.length })}</p>
      )}
      {keepsKeys && <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.keysStay)}</p>}
      {closesDoor && <p className="text-sm text-warning">{formatMessage(DOOR_CLOSES)}</p>}
      {isRunning && (
        <ol aria-live="polite" className="grid gap-1.5 text-sm">
          {steps.map(([step, text]) => (
            <Step key={step} text={text} distance={BAN_STEP_ORDER[step] - BAN_STEP_ORDER[phase]} />
          ))}
        </ol>
      )}
      {isRekeying && <RefoundProgress progress={rekey} />}
      {isRekeying && willRotate && <p className="text-sm text-warning">{formatMessage(MESSAGES.readsOn, { count })}</p>}
      {isStuck && !listing.offer && <p className="text-sm text-warning">{formatMessage(stuckText())}</p>}
      {listing.offer}
    </ActionDialog>
  );

  function stuckText() {
    if (isListing) return MESSAGES.listing;
    return isRekeying ? MESSAGES.slow : STUCK;
  }

  function confirmLabel(): string {
    if (isRunning) return formatMessage(MESSAGES.banning);
    return isMany ? formatMessage(MESSAGES.confirmMany, { count }) : formatMessage(MESSAGES.titleOne);
  }
}

/** `distance` from the current step: negative if the step is complete, positive if it is still to come. */
const Step = ({ distance, text }: { readonly distance: number; readonly text: string }) => (
  <li className={cn('flex items-center gap-2', distance > 0 && 'text-muted-foreground')}>
    {distance < 0 && <Check aria-hidden className="size-4 text-success" />}
    {distance === 0 && <Spinner className="size-4" />}
    {distance > 0 && <Circle aria-hidden className="size-4" />}
    {text}
  </li>
);
