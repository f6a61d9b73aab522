import { nativePlugin } from './native-plugin.ts';

/** Sends the phone app to the background. If that fails, it stays in front. */
export function minimizeApp(): void {
  nativePlugin<{ minimizeApp(): Promise<void> }>('App')
    .minimizeApp()
    .catch(() => {});
}
