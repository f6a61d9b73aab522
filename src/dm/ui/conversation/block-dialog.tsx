import { Ban } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ConfirmDialog } from '#src/shell/ui/overlays/confirm-dialog.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useBlockMutation } from '#src/accounts/lists/mutes/use-block-mutations.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'dmsPage.blockConfirm.title', defaultMessage: 'Block {name}?' },
  description: {
    id: 'dmsPage.blockConfirm.description',
    defaultMessage:
      "This conversation will be hidden and you won't see new messages from {name}. You can unblock them later from Settings.",
  },
  block: { id: 'dmsPage.block', defaultMessage: 'Block' },
  blocked: { id: 'dmsPage.blocked', defaultMessage: 'Blocked' },
  blockedText: { id: 'dmsPage.blockedDescription', defaultMessage: "You won't see messages from {name}." },
  failed: { id: 'dmsPage.blockFailed', defaultMessage: "Couldn't block" },
  failedText: { id: 'dmsPage.blockFailedDescription', defaultMessage: 'Failed to update your block list.' },
});

export interface BlockDialogProps {
  readonly pubkey: string;
  readonly name: string;
  readonly onClose: () => void;
  /** Called immediately, without waiting until the block list is published. */
  readonly onBlocked: () => void;
}

export function BlockDialog({ name, onBlocked, onClose, pubkey }: BlockDialogProps) {
  const { formatMessage } = useAppIntl();
  const { mutateAsync } = useBlockMutation();
  const block = () => {
    mutateAsync(pubkey).then(
      () =>
        void toast({
          title: formatMessage(MESSAGES.blocked),
          description: formatMessage(MESSAGES.blockedText, { name }),
        }),
      (error: unknown) =>
        void toast({
          variant: 'destructive',
          title: formatMessage(MESSAGES.failed),
          description: (error instanceof Error && error.message) || formatMessage(MESSAGES.failedText),
        }),
    );
    onClose();
    onBlocked();
  };
  return (
    <ConfirmDialog
      icon={<Ban />}
      tone="destructive"
      title={formatMessage(MESSAGES.title, { name })}
      description={formatMessage(MESSAGES.description, { name })}
      confirmLabel={formatMessage(MESSAGES.block)}
      onCancel={onClose}
      onConfirm={block}
    />
  );
}
