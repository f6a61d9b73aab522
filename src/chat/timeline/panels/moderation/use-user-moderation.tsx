import { UserRoundCheck, UserRoundX } from 'lucide-react';
import { createContext, useContext, useState, type ReactNode } from 'react';
import { useBlockToggle } from '#src/accounts/lists/mutes/use-block-toggle.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ConfirmDialog } from '#src/shell/ui/confirm-dialog.tsx';
import type { ModerationAction } from './types.ts';

const MESSAGES = messageDescriptorMap({
  block: { id: 'useUserModeration.block', defaultMessage: 'Block person' },
  unblock: { id: 'useUserModeration.unblock', defaultMessage: 'Unblock person' },
});

/** What the page around lets its reader do to a person; it knows the rules of the place. */
export interface UserModerationRules {
  readonly actionsFor: (pubkey: string) => readonly ModerationAction[];
}

export const UserModerationContext = createContext<UserModerationRules | undefined>(undefined);

export interface UserModeration {
  readonly actions: readonly ModerationAction[];
  /** To be drawn outside the menu, which is gone when they open. */
  readonly dialogs: ReactNode;
}

/** Everything that the person who reads can do to another one, wherever that one shows. */
export function useUserModeration(pubkey: string | undefined): UserModeration {
  const { formatMessage } = useAppIntl();
  const rules = useContext(UserModerationContext);
  const { muted, canMute, pending, toggle } = useBlockToggle(pubkey);
  const [asked, setAsked] = useState<ModerationAction>();

  const ofPage = (pubkey && rules?.actionsFor(pubkey)) || [];
  const block: ModerationAction = {
    id: 'mute',
    label: formatMessage(muted ? MESSAGES.unblock : MESSAGES.block),
    icon: muted ? UserRoundCheck : UserRoundX,
    destructive: !muted,
    disabled: pending,
    onSelect: () => void toggle(),
  };
  return {
    actions: [
      ...ofPage.map((action) => (action.confirm ? { ...action, onSelect: () => setAsked(action) } : action)),
      ...(canMute ? [block] : []),
    ],
    dialogs: asked?.confirm && <Confirmation action={asked} {...asked.confirm} onDone={() => setAsked(undefined)} />,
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
