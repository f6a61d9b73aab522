import { Pencil } from 'lucide-react';
import { useId, useState } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { Label } from '#src/shell/ui/inputs/label.tsx';
import { useProfileDisplayName } from '#src/shell/ui/people/display-name.ts';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { useRun } from '#src/shell/ui/use-run.ts';
import { MAX_NICKNAME_LENGTH, normalizeNicknameInput } from '#src/community/protocol/guestbook/fold-nicknames.ts';
import { ActionDialog } from './action-dialog.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'memberNicknameDialog.title', defaultMessage: 'Change nickname' },
  heading: { id: 'memberNicknameDialog.heading', defaultMessage: 'change nickname' },
  selfDescription: {
    id: 'memberNicknameDialog.selfDescription',
    defaultMessage: 'The name you go by in this community. Leave it empty to go by your profile name.',
  },
  otherDescription: {
    id: 'memberNicknameDialog.otherDescription',
    defaultMessage: 'The name {name} goes by in this community. Leave it empty to clear it.',
  },
  label: { id: 'memberNicknameDialog.label', defaultMessage: 'Nickname' },
  invalid: {
    id: 'memberNicknameDialog.invalid',
    defaultMessage: 'At most {max} characters, with no line breaks.',
  },
  error: { id: 'memberNicknameDialog.error', defaultMessage: "Couldn't change the nickname." },
});

const MAX_TYPED = 64;

export interface MemberNicknameDialogProps {
  readonly pubkey: Pubkey;
  readonly isSelf: boolean;
  /** The member's current nickname. */
  readonly initial: string;
  readonly onClose: () => void;
  /** An empty text removes the nickname. */
  readonly onSubmit: (nickname: string) => Promise<void>;
}

export function MemberNicknameDialog({ initial, isSelf, onClose, onSubmit, pubkey }: MemberNicknameDialogProps) {
  const { formatMessage } = useAppIntl();
  const { data } = useAuthor(pubkey);
  const name = useProfileDisplayName(data?.metadata, pubkey);
  const [text, setText] = useState(initial);
  const { error, isRunning, run } = useRun(formatMessage(MESSAGES.error));
  const field = useId();
  const candidate = normalizeNicknameInput(text);
  const isUnchanged = candidate === initial.trim();
  const submit = async () => {
    // The field shows the error. Closing the dialog would look as if the nickname had been saved.
    if (candidate === undefined) return;
    if (isUnchanged) return onClose();
    if ((await run(() => onSubmit(candidate))) === undefined) onClose();
  };
  return (
    <ActionDialog
      tone="primary"
      icon={<Pencil />}
      title={formatMessage(MESSAGES.title)}
      heading={formatMessage(MESSAGES.heading)}
      description={
        isSelf ? formatMessage(MESSAGES.selfDescription) : formatMessage(MESSAGES.otherDescription, { name })
      }
      confirmLabel={formatMessage(COMMON_MESSAGES.save)}
      error={error}
      isRunning={isRunning}
      isConfirmDisabled={candidate === undefined || isUnchanged}
      onClose={onClose}
      onConfirm={() => void submit()}
    >
      <form
        className="grid grid-cols-1 gap-1.5"
        onSubmit={(event) => {
          event.preventDefault();
          if (!isRunning) void submit();
        }}
      >
        <Label htmlFor={field}>{formatMessage(MESSAGES.label)}</Label>
        <Input
          id={field}
          data-autofocus
          autoComplete="off"
          maxLength={MAX_TYPED}
          placeholder={name}
          value={text}
          aria-invalid={candidate === undefined}
          onChange={(event) => setText(event.currentTarget.value)}
        />
        {candidate === undefined && (
          <ErrorLine>{formatMessage(MESSAGES.invalid, { max: MAX_NICKNAME_LENGTH })}</ErrorLine>
        )}
      </form>
    </ActionDialog>
  );
}
