'use no memo';

import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Pill } from '#src/shell/ui/status/pill.tsx';

const MESSAGES = messageDescriptorMap({
  label: { id: 'botPill.label', defaultMessage: 'Bot' },
  title: { id: 'botPill.title', defaultMessage: 'Bot account' },
});

/** Marks accounts whose profile says that they are automated. */
export function BotPill({ metadata }: { readonly metadata: { readonly bot?: boolean | undefined } | undefined }) {
  const { formatMessage } = useAppIntl();
  if (metadata?.bot !== true) return null;
  return (
    <Pill data-tip={formatMessage(MESSAGES.title)} className="flex-none self-center">
      {formatMessage(MESSAGES.label)}
    </Pill>
  );
}
