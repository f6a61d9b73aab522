import { Info } from 'lucide-react';
import type { ReactNode } from 'react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { PopoverButton } from '../overlays/popover-on-demand.tsx';

const MORE_INFO = messageDescriptor({ id: 'settingsSection.moreInfo', defaultMessage: 'More info' });

export interface SettingsInfoProps {
  /** The accessible name, which says what the explanation is about. */
  readonly label?: string | undefined;
  readonly children: ReactNode;
}

/** An explanation that opens from a small button, because it would be too long to show permanently. */
export function SettingsInfo({ label, children }: SettingsInfoProps) {
  const { formatMessage } = useAppIntl();
  const name = label ?? formatMessage(MORE_INFO);
  return (
    <>
      <PopoverButton
        aria-label={name}
        className="icon-btn size-6 touch:size-6 touch:after:absolute touch:after:-inset-2.5 [&>.lucide]:size-4"
        card={{
          'aria-label': name,
          className: 'w-72 p-3 text-sm',
          collisionPadding: 12,
          children,
        }}
      >
        <Info aria-hidden />
      </PopoverButton>
      {/* Includes the text in the settings search. */}
      <span hidden>{children}</span>
    </>
  );
}
