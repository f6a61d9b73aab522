import type { Release } from '../contracts/release.ts';
import { onNativeEvent } from '../native/native-plugin.ts';

/** Notifies when the phone app comes to the foreground or goes to the background. Never outside the phone shell. */
export const onAppStateChange = (listener: (isActive: boolean) => void): Release =>
  onNativeEvent<{ readonly isActive: boolean }>('App', 'appStateChange', ({ isActive }) => listener(isActive));
