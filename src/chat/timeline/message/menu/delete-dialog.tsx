'use no memo';

import { Trash2 } from 'lucide-react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ConfirmDialog } from '#src/shell/ui/overlays/confirm-dialog.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'chatMessage.deleteTitle', defaultMessage: 'Delete message?' },
  description: {
    id: 'chatMessage.deleteDescription',
    defaultMessage: "This can't be undone. Relays and clients that already have it may keep their copy.",
  },
});

export interface DeleteDialogProps {
  readonly onCancel: () => void;
  readonly onConfirm: () => void;
}

export function DeleteDialog({ onCancel, onConfirm }: DeleteDialogProps) {
  const { formatMessage } = useAppIntl();
  return (
    <ConfirmDialog
      tone="destructive"
      icon={<Trash2 />}
      title={formatMessage(MESSAGES.title)}
      description={formatMessage(MESSAGES.description)}
      confirmLabel={formatMessage(COMMON_MESSAGES.delete)}
      onCancel={onCancel}
      onConfirm={onConfirm}
    />
  );
}
