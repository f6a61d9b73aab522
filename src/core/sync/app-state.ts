import type { Release } from '../contracts/release.ts';
import { onNativeEvent } from '../native/native-plugin.ts';

/** Hears when the phone app comes to the front or goes behind others. Nothing is heard off the phone shell. */
export const onAppStateChange = (listener: (isActive: boolean) => void): Release =>
  onNativeEvent<{ readonly isActive: boolean }>('App', 'appStateChange', ({ isActive }) => listener(isActive));
