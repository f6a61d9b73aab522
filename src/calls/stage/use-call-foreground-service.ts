import { useEffect, useEffectEvent } from 'react';
import { isNativeCallAvailable, nativeCall, onNativeCallEvent } from '#src/core/native/ongoing-call.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { CallSummary } from '../types.ts';

const VOICE_CALL = messageDescriptor({ id: 'useCallForegroundService.voiceCall', defaultMessage: 'Voice call' });

/** Android shows a notification for as long as the call goes on. Its button hangs up. */
export function useCallForegroundService(
  active: boolean,
  summary: CallSummary | undefined,
  onHangup: () => void,
): void {
  const { formatMessage } = useAppIntl();
  const isShown = active && isNativeCallAvailable();
  const title = summary?.title ?? formatMessage(VOICE_CALL);
  const text = summary?.subtitle ?? '';
  const icon = summary?.icon;
  const hangUp = useEffectEvent(onHangup);

  useEffect(() => {
    if (!isShown) return;
    nativeCall
      .start({ title, text, icon })
      .catch((error: unknown) => console.warn('[native-call] Could not post the ongoing call notification:', error));
  }, [isShown, title, text, icon]);
  useEffect(() => {
    if (!isShown) return undefined;
    const stopListening = onNativeCallEvent('hangup', () => hangUp());
    return () => {
      stopListening();
      nativeCall
        .stop()
        .catch((error: unknown) => console.warn('[native-call] Could not clear the ongoing call notification:', error));
    };
  }, [isShown]);
}
