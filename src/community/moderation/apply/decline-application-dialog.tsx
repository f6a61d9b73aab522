import { UserX } from 'lucide-react';
import { useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Textarea } from '#src/shell/ui/inputs/input.tsx';
import { SegmentedChoice } from '#src/shell/ui/inputs/segmented-choice.tsx';
import { APPLY_REASON_MESSAGES } from '#src/community/admin/apply/reason-texts.ts';
import type { ApplyReason } from '#src/community/admin/apply/types.ts';
import { ActionDialog } from '../dialogs/action-dialog.tsx';
import { MAX_COMMENT } from './decide-applications.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'apply.rejectTitle', defaultMessage: 'Decline application' },
  comment: { id: 'apply.comment', defaultMessage: 'Comment' },
  confirm: { id: 'apply.reject', defaultMessage: 'Decline' },
});
const REASONS = Object.keys(APPLY_REASON_MESSAGES) as ApplyReason[];

interface DeclineApplicationDialogProps {
  readonly isRunning: boolean;
  readonly error: string | undefined;
  readonly onClose: () => void;
  readonly onConfirm: (reason: ApplyReason, comment: string) => void;
}

/** The applicant sees the reason and the comment. */
export function DeclineApplicationDialog({ error, isRunning, onClose, onConfirm }: DeclineApplicationDialogProps) {
  const { formatMessage } = useAppIntl();
  const [reason, setReason] = useState<ApplyReason>('short');
  const [comment, setComment] = useState('');
  const title = formatMessage(MESSAGES.title);
  return (
    <ActionDialog
      tone="destructive"
      icon={<UserX />}
      title={title}
      heading={title}
      confirmLabel={formatMessage(MESSAGES.confirm)}
      error={error}
      isRunning={isRunning}
      isConfirmDisabled={reason === 'other' && !comment.trim()}
      onClose={onClose}
      onConfirm={() => onConfirm(reason, comment)}
    >
      <SegmentedChoice
        label={title}
        value={reason}
        options={REASONS.map((value) => ({ value, label: formatMessage(APPLY_REASON_MESSAGES[value]) }))}
        onChange={setReason}
      />
      <Textarea
        rows={3}
        maxLength={MAX_COMMENT}
        aria-label={formatMessage(MESSAGES.comment)}
        placeholder={formatMessage(MESSAGES.comment)}
        value={comment}
        onChange={(event) => setComment(event.currentTarget.value)}
      />
    </ActionDialog>
  );
}
