import { Bot } from 'lucide-react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Pill } from '#src/shell/ui/status/pill.tsx';

const AGENT = messageDescriptor({ id: 'velkChat.agent', defaultMessage: 'Agent' });

/** For members that the server marks as bots. */
export function AgentBadge() {
  const { formatMessage } = useAppIntl();
  return (
    <Pill className="flex-none self-center">
      <Bot aria-hidden className="size-3 stroke-2" />
      {formatMessage(AGENT)}
    </Pill>
  );
}
