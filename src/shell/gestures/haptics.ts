// Short vibrations. Does nothing on devices without support.
import { isNativePlatform } from '#src/core/config/platform.ts';
import { nativePlugin } from '#src/core/native/native-plugin.ts';

export type ImpactStyle = 'light' | 'medium' | 'heavy';
export type NotificationStyle = 'success' | 'warning' | 'error';

const IMPACT_MS = { light: 8, medium: 15, heavy: 25 };

const haptics = nativePlugin<{
  impact(options: { style: Uppercase<ImpactStyle> }): Promise<void>;
  notification(options: { type: Uppercase<NotificationStyle> }): Promise<void>;
}>('Haptics');

export function hapticImpact(style: ImpactStyle = 'medium'): void {
  const native = () => haptics.impact({ style: style.toUpperCase() as Uppercase<ImpactStyle> });
  knock(native, IMPACT_MS[style]);
}

export function hapticNotification(type: NotificationStyle = 'success'): void {
  const native = () => haptics.notification({ type: type.toUpperCase() as Uppercase<NotificationStyle> });
  knock(native, type === 'error' ? [10, 40, 10] : 20);
}

/** Feedback for toggling a switch. */
export const hapticSelection = (): void => hapticImpact('light');

function knock(native: () => Promise<void>, vibration: number | number[]): void {
  if (isNativePlatform()) return void native().catch(() => {}); // Failures don't matter.
  try {
    navigator.vibrate?.(vibration);
  } catch {
    // Pages without permission to vibrate do nothing.
  }
}
