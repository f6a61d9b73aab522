import { MessageSquareText } from 'lucide-react';
import { useId, useState } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { caretToEnd } from '#src/shell/ui/focus/caret-to-end.ts';
import { Textarea } from '#src/shell/ui/inputs/input.tsx';
import { Label } from '#src/shell/ui/inputs/label.tsx';
import { ActionDialog } from '#src/community/moderation/dialogs/action-dialog.tsx';
import { TOPIC_MAX_BYTES } from '#src/community/protocol/editions/channel-metadata.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'channelTopicDialog.title', defaultMessage: 'Channel topic' },
  heading: { id: 'channelTopicDialog.heading', defaultMessage: 'channel topic' },
  description: {
    id: 'channelTopicDialog.description',
    defaultMessage: 'Shown beneath #{name} in its header. Leave it empty to remove the topic.',
  },
  label: { id: 'channelTopicDialog.label', defaultMessage: 'Topic' },
  placeholder: { id: 'channelTopicDialog.placeholder', defaultMessage: "What's this channel about?" },
  tooLong: { id: 'channelTopicDialog.tooLong', defaultMessage: 'Too long: {bytes} of {max} bytes.' },
});

export interface ChannelTopicDialogProps {
  readonly channelName: string;
  /** Empty for none. The field follows changes until the user types. */
  readonly initial: string;
  readonly onClose: () => void;
  readonly onSubmit: (topic: string) => void;
}

/** Open while rendered. */
export function ChannelTopicDialog({ channelName, initial, onClose, onSubmit }: ChannelTopicDialogProps) {
  const { formatMessage } = useAppIntl();
  const [typed, setTyped] = useState<string>();
  const text = typed ?? initial;
  const field = useId();
  const topic = text.trim();
  const bytes = new TextEncoder().encode(topic).length;
  const isTooLong = bytes > TOPIC_MAX_BYTES;
  const isSame = topic === initial.trim();
  const submit = () => {
    if (isTooLong) return;
    if (!isSame) onSubmit(topic);
    onClose();
  };
  return (
    <ActionDialog
      tone="primary"
      icon={<MessageSquareText />}
      title={formatMessage(MESSAGES.title)}
      heading={formatMessage(MESSAGES.heading)}
      description={formatMessage(MESSAGES.description, { name: channelName })}
      confirmLabel={formatMessage(COMMON_MESSAGES.save)}
      error={isTooLong ? formatMessage(MESSAGES.tooLong, { bytes, max: TOPIC_MAX_BYTES }) : undefined}
      isRunning={false}
      isConfirmDisabled={isSame || isTooLong}
      onConfirm={submit}
      onClose={onClose}
    >
      <div className="grid gap-1.5">
        <Label htmlFor={field}>{formatMessage(MESSAGES.label)}</Label>
        <Textarea
          id={field}
          data-autofocus
          rows={3}
          aria-invalid={isTooLong}
          placeholder={formatMessage(MESSAGES.placeholder)}
          value={text}
          onFocus={caretToEnd}
          onChange={(event) => setTyped(event.currentTarget.value)}
        />
      </div>
    </ActionDialog>
  );
}
