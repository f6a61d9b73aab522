import { Flag, UserRoundCheck, UserRoundX } from 'lucide-react';
import { useContext, useState, type ReactNode } from 'react';
import { useBlockToggle } from '#src/accounts/lists/mutes/use-block-toggle.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { ConfirmDialog } from '#src/shell/ui/overlays/confirm-dialog.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import type { RolePicker } from './role-picker.ts';
import type { ModerationAction } from './types.ts';
import { UserModerationContext } from './user-moderation-context.ts';

const MESSAGES = messageDescriptorMap({
  block: { id: 'useUserModeration.block', defaultMessage: 'Block person' },
  unblock: { id: 'useUserModeration.unblock', defaultMessage: 'Unblock person' },
  report: { id: 'useUserModeration.report', defaultMessage: 'Report person' },
});

export const ReportDialog = lazyPart(
  'elsewhere',
  async () => (await import('../report/report-dialog.tsx')).ReportDialog,
);

export interface UserModeration {
  readonly actions: readonly ModerationAction[];
  readonly rolePicker: RolePicker | undefined;
  /** Render these outside the menu, which has closed when they open. */
  readonly dialogs: ReactNode;
}

/** All moderation actions that the user can take against a person, wherever that person is shown. */
export function useUserModeration(
  pubkey: string | undefined,
  /** False for a message's menu, which reports the message instead. */
  { report = true }: { readonly report?: boolean } = {},
): UserModeration {
  const { formatMessage } = useAppIntl();
  const rules = useContext(UserModerationContext);
  const { muted, canMute, pending, toggle } = useBlockToggle(pubkey);
  const [asked, setAsked] = useState<ModerationAction>();
  const [isReporting, setReporting] = useState(false);
  const self = useContext(CurrentUserContext).user?.pubkey;
  const canReport = report && pubkey && self && pubkey !== self && rules?.reportTo !== 'nobody';

  const ofPage = (pubkey && rules?.actionsFor(pubkey)) || [];
  const block: ModerationAction = {
    id: 'mute',
    label: formatMessage(muted ? MESSAGES.unblock : MESSAGES.block),
    icon: muted ? UserRoundCheck : UserRoundX,
    destructive: !muted,
    disabled: pending,
    onSelect: () => void toggle(),
  };
  const reportPerson: ModerationAction = {
    id: 'report',
    label: formatMessage(MESSAGES.report),
    icon: Flag,
    destructive: true,
    onSelect: () => setReporting(true),
  };
  return {
    actions: [
      ...ofPage.map((action) => (action.confirm ? { ...action, onSelect: () => setAsked(action) } : action)),
      ...(canMute ? [block] : []),
      ...(canReport ? [reportPerson] : []),
    ],
    rolePicker: pubkey === undefined ? undefined : rules?.rolePickerFor?.(pubkey),
    // Falsy while no dialog is open, which tells the caller that an action has finished.
    dialogs: (asked?.confirm || (isReporting && canReport)) && (
      <>
        {asked?.confirm && <Confirmation action={asked} {...asked.confirm} onDone={() => setAsked(undefined)} />}
        {isReporting && canReport && (
          <AskedPart onFailure={() => setReporting(false)}>
            <ReportDialog target={{ pubkey }} onClose={() => setReporting(false)} />
          </AskedPart>
        )}
      </>
    ),
  };
}

interface ConfirmationProps extends NonNullable<ModerationAction['confirm']> {
  readonly action: ModerationAction;
  readonly onDone: () => void;
}

function Confirmation({ action, title, icon: Icon, confirmLabel, consequences, onDone }: ConfirmationProps) {
  return (
    <ConfirmDialog
      tone={action.destructive ? 'destructive' : 'primary'}
      icon={<Icon />}
      title={title}
      confirmLabel={confirmLabel}
      onCancel={onDone}
      onConfirm={() => {
        onDone();
        action.onSelect();
      }}
    >
      <ul className="list-disc space-y-1 ps-5 text-sm text-muted-foreground">
        {consequences.map((consequence) => (
          <li key={consequence}>{consequence}</li>
        ))}
      </ul>
    </ConfirmDialog>
  );
}
