import { nativePlugin } from './native-plugin.ts';

/** Moves the phone app behind the others; where that fails it stays in front. */
export function minimizeApp(): void {
  nativePlugin<{ minimizeApp(): Promise<void> }>('App')
    .minimizeApp()
    .catch(() => {});
}
