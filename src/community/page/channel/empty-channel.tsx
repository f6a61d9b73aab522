import { MessageCircleDashed } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';

const MESSAGES = messageDescriptorMap({
  empty: {
    id: 'tavrinePage.timeline.empty',
    defaultMessage: 'No messages yet. Only members can read this channel.',
  },
  undecryptable: {
    id: 'tavrinePage.timeline.undecryptable',
    defaultMessage:
      "There are messages here, but they can't be decrypted with the keys this device holds yet. They should become readable once the next key update from the community reaches you.",
  },
});

export interface EmptyChannelProps {
  /** Whether the channel has messages, but none that this device can decrypt. */
  readonly isUnopened: boolean;
}

/** Shown instead of messages. */
export function EmptyChannel({ isUnopened }: EmptyChannelProps) {
  const { formatMessage } = useAppIntl();
  return (
    <EmptyState icon={<MessageCircleDashed />}>
      {formatMessage(isUnopened ? MESSAGES.undecryptable : MESSAGES.empty)}
    </EmptyState>
  );
}
