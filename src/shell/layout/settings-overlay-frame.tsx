'use no memo';

import { type ReactNode, useEffect, useEffectEvent, useRef } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useAndroidBack } from '#src/shell/gestures/back-stack.ts';
import { returnFocus } from '#src/shell/ui/focus-return.ts';
import { isAnythingOpenAbove } from '#src/shell/ui/open-above.ts';

export interface SettingsOverlayFrameProps {
  readonly onClose: () => void;
  readonly children: ReactNode;
}

/** The settings cover the page and keep the focus; Escape leaves them once nothing lies above. */
export function SettingsOverlayFrame({ onClose, children }: SettingsOverlayFrameProps) {
  const { formatMessage } = useAppIntl();
  const frame = useRef<HTMLDivElement>(null);
  const close = useEffectEvent(onClose);

  useEffect(() => {
    const before = document.activeElement;
    frame.current?.focus({ preventScroll: true });
    return () => returnFocus(before);
  }, []);

  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing) return;
      if (!isAnythingOpenAbove(frame.current)) close();
    };
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, []);

  useAndroidBack(
    () => {
      onClose();
      return true;
    },
    true,
    'overlay',
  );

  return (
    <div
      ref={frame}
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
