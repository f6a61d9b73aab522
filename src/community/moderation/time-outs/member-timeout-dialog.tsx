import { Clock } from 'lucide-react';
import { useState } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useProfileDisplayName } from '#src/shell/ui/people/display-name.ts';
import { RadioButton } from '#src/shell/ui/inputs/radio-button.tsx';
import { useRun } from '#src/shell/ui/use-run.ts';
import { ActionDialog } from '../dialogs/action-dialog.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'memberTimeoutDialog.title', defaultMessage: 'Time out member' },
  heading: { id: 'memberTimeoutDialog.heading', defaultMessage: 'time out {name}' },
  description: {
    id: 'memberTimeoutDialog.whatItHides',
    defaultMessage:
      'Until it ends they can read but not post, react or speak in calls. What they send all the same is hidden until then: messages, reactions, votes, answers, dialogs and app updates.',
  },
  confirm: { id: 'memberTimeoutDialog.confirm', defaultMessage: 'Time out' },
  error: { id: 'memberTimeoutDialog.error', defaultMessage: "Couldn't time out." },
});
const LENGTHS = messageDescriptorMap({
  minute: { id: 'memberTimeoutDialog.minute', defaultMessage: '60 seconds' },
  fiveMinutes: { id: 'memberTimeoutDialog.fiveMinutes', defaultMessage: '5 minutes' },
  tenMinutes: { id: 'memberTimeoutDialog.tenMinutes', defaultMessage: '10 minutes' },
  hour: { id: 'memberTimeoutDialog.hour', defaultMessage: '1 hour' },
  day: { id: 'memberTimeoutDialog.day', defaultMessage: '1 day' },
  week: { id: 'memberTimeoutDialog.week', defaultMessage: '1 week' },
});

const TIMEOUT_PRESETS = [
  [60, LENGTHS.minute],
  [300, LENGTHS.fiveMinutes],
  [600, LENGTHS.tenMinutes],
  [3_600, LENGTHS.hour],
  [86_400, LENGTHS.day],
  [604_800, LENGTHS.week],
] as const;

export interface MemberTimeoutDialogProps {
  readonly pubkey: Pubkey;
  readonly onClose: () => void;
  readonly onSubmit: (seconds: number) => Promise<void>;
}

export function MemberTimeoutDialog({ onClose, onSubmit, pubkey }: MemberTimeoutDialogProps) {
  const { formatMessage } = useAppIntl();
  const name = useProfileDisplayName(useAuthor(pubkey).data?.metadata, pubkey);
  const [chosen, setChosen] = useState<number>(TIMEOUT_PRESETS[0][0]);
  const { error, isRunning, run } = useRun(formatMessage(MESSAGES.error));
  const confirm = async () => {
    if ((await run(() => onSubmit(chosen))) === undefined) onClose();
  };
  return (
    <ActionDialog
      tone="primary"
      icon={<Clock />}
      title={formatMessage(MESSAGES.title)}
      heading={formatMessage(MESSAGES.heading, { name })}
      description={formatMessage(MESSAGES.description)}
      confirmLabel={formatMessage(MESSAGES.confirm)}
      error={error}
      isRunning={isRunning}
      onClose={onClose}
      onConfirm={() => void confirm()}
    >
      <fieldset className="grid grid-cols-[repeat(auto-fit,minmax(min(100%,8.5rem),1fr))] gap-2">
        <legend className="sr-only">{formatMessage(MESSAGES.title)}</legend>
        {TIMEOUT_PRESETS.map(([seconds, text]) => (
          <RadioButton key={seconds} name="length" checked={seconds === chosen} onChange={() => setChosen(seconds)}>
            {formatMessage(text)}
          </RadioButton>
        ))}
      </fieldset>
    </ActionDialog>
  );
}
