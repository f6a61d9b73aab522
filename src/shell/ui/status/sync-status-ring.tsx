'use no memo';

import { LoaderCircle } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '../cn.ts';
import { PopoverButton } from '../overlays/popover-on-demand.tsx';
import type { SyncStatusIndicatorProps } from './sync-status-indicator.tsx';

const MESSAGES = messageDescriptorMap({
  label: { id: 'syncStatusIndicator.ariaLabel', defaultMessage: 'Syncing. Tap for details.' },
  syncing: { id: 'syncStatusIndicator.syncing', defaultMessage: 'Syncing {label}…' },
  detail: { id: 'syncStatusIndicator.syncingDetail', defaultMessage: 'Syncing {label}: {detail}' },
  more: {
    id: 'syncStatusIndicator.more',
    defaultMessage:
      '…and {more} more {more, plural, one {conversation} other {conversations}} catching up in the background.',
  },
});

/** The ring of a `SyncStatusIndicator`. Pressing it shows the details. */
export function SyncStatusRing({ activities, className, priorityScope }: SyncStatusIndicatorProps) {
  const { formatMessage } = useAppIntl();
  const shown = activities.find(({ scope }) => scope !== undefined && scope === priorityScope) ?? activities[0];
  if (!shown) return null;
  const { detail, label } = shown;
  const more = activities.length - 1;
  return (
    <PopoverButton
      aria-label={formatMessage(MESSAGES.label)}
      className={cn(
        'grid size-6 place-items-center rounded-full text-muted-foreground hover:text-foreground',
        className,
      )}
      card={{
        'aria-label': formatMessage(MESSAGES.label),
        side: 'bottom',
        className: 'w-64 p-3 text-sm',
        children: (
          <>
            <p>
              {detail ? formatMessage(MESSAGES.detail, { label, detail }) : formatMessage(MESSAGES.syncing, { label })}
            </p>
            {more > 0 && <p className="mt-1 text-muted-foreground">{formatMessage(MESSAGES.more, { more })}</p>}
          </>
        ),
      }}
    >
      <LoaderCircle aria-hidden className="size-3.5 animate-spin stroke-2" />
    </PopoverButton>
  );
}
