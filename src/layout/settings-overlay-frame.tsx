'use no memo';

import type { ReactNode } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useOverlayFrame } from '#src/shell/ui/overlays/use-overlay-frame.ts';

export interface SettingsOverlayFrameProps {
  readonly onClose: () => void;
  readonly children: ReactNode;
}

/** The settings cover the page and trap the focus. */
export function SettingsOverlayFrame({ onClose, children }: SettingsOverlayFrameProps) {
  const { formatMessage } = useAppIntl();
  return (
    <div
      ref={useOverlayFrame<HTMLDivElement>(onClose)}
      role="dialog"
      aria-modal
      aria-label={formatMessage(COMMON_MESSAGES.settings)}
      tabIndex={-1}
      className="absolute inset-0 z-20 flex bg-background outline-none"
    >
      {children}
    </div>
  );
}
