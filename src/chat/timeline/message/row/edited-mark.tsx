'use no memo';

import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';

const MESSAGES = messageDescriptorMap({
  edited: { id: 'messageRow.edited', defaultMessage: '(edited)' },
  title: { id: 'messageRow.editedTitle', defaultMessage: 'Edited' },
});

export function EditedMark() {
  const { formatMessage } = useAppIntl();
  return (
    <span data-tip={formatMessage(MESSAGES.title)} className="text-xs text-muted-foreground">
      {formatMessage(MESSAGES.edited)}
    </span>
  );
}
