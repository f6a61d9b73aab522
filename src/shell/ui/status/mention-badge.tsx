'use no memo';

import type { ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';

const MESSAGES = messageDescriptorMap({
  mentioned: { id: 'tavrinePage.channelRow.mentioned', defaultMessage: 'You were mentioned' },
});

export interface MentionBadgeProps {
  readonly label?: string;
  /** The number of mentions, if it is shown. */
  readonly children?: ReactNode;
}

/** Marks anything that leads to an unread mention. */
export function MentionBadge({ label, children = '@' }: MentionBadgeProps) {
  const { formatMessage } = useAppIntl();
  return (
    <span
      role="img"
      aria-label={label ?? formatMessage(MESSAGES.mentioned)}
      className="grid h-4.5 min-w-4.5 flex-none place-items-center rounded-full bg-primary text-2xs font-bold text-primary-foreground sidebar:group-data-collapsed/column:absolute sidebar:group-data-collapsed/column:top-0 sidebar:group-data-collapsed/column:right-0"
    >
      {children}
    </span>
  );
}
