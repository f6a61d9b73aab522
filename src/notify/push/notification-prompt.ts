// The prompt for notifications, which is shown once per device. The code that requests it and the code that enables
// notifications register separately, in any order.
import type { Release } from '#src/core/contracts/release.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { PUSH_PROMPT_SHOWN_KEY } from '#src/core/names/storage-keys.ts';
import { notificationPermission } from '../foreground/foreground-intent.ts';

/** "foreground": only while the app is open. */
export type NotificationPromptKind = 'push' | 'foreground';
type PromptAction = () => Promise<unknown>;

let action: { readonly run: PromptAction; readonly kind: NotificationPromptKind } | undefined;
let opener: (() => void) | undefined;
let isRequested = false;
let isWaiting = false;

/** Registers the action that enables notifications. */
export function setNotificationPromptAction(run: PromptAction, kind: NotificationPromptKind): Release {
  const request = { run, kind };
  action = request;
  return () => {
    if (action === request) action = undefined;
  };
}

/** Must be called in the user's click, because browsers then show their own permission prompt. */
export async function runNotificationPromptAction(): Promise<void> {
  await action?.run();
}
export const notificationPromptKind = (): NotificationPromptKind => action?.kind ?? 'push';

/** Requests the prompt at most once per page, and never if it was already shown on this device. */
export function requestNotificationPrompt(): void {
  if (isRequested || !isNotificationPromptOpen()) return;
  isRequested = true;
  if (opener) opener();
  else isWaiting = true;
}

/** Registers the code that shows the prompt. It is called immediately if the prompt was already requested. */
export function onNotificationPromptRequest(open: () => void): Release {
  opener = open;
  if (isWaiting) {
    isWaiting = false;
    open();
  }
  return () => {
    if (opener === open) opener = undefined;
  };
}

/** Whether the prompt may still be shown: it wasn't shown in any tab, and the user hasn't decided in the settings. */
export const isNotificationPromptOpen = (): boolean =>
  readLocal(PUSH_PROMPT_SHOWN_KEY) !== '1' && notificationPermission() === 'default';

export const markWebPushPromptShown = (): void => void writeLocal(PUSH_PROMPT_SHOWN_KEY, '1');
