// The question whether to notify, which is asked once on a device. Who asks it and who turns notifications on come
// separately, and in any order.
import type { Release } from '#src/core/contracts/release.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { PUSH_PROMPT_SHOWN_KEY } from '#src/core/names/storage-keys.ts';
import { notificationPermission } from '../foreground/foreground-intent.ts';

/** "foreground": only while the program is open. */
export type NotificationPromptKind = 'push' | 'foreground';
type PromptAction = () => Promise<unknown>;

let action: { readonly run: PromptAction; readonly kind: NotificationPromptKind } | undefined;
let opener: (() => void) | undefined;
let isRequested = false;
let isWaiting = false;

/** Says what turns notifications on. */
export function setNotificationPromptAction(run: PromptAction, kind: NotificationPromptKind): Release {
  const own = { run, kind };
  action = own;
  return () => {
    if (action === own) action = undefined;
  };
}

/** To be called in the click that allows it: browsers ask for their own permission then. */
export async function runNotificationPromptAction(): Promise<void> {
  await action?.run();
}
export const notificationPromptKind = (): NotificationPromptKind => action?.kind ?? 'push';

/** Asks once in the life of the page, and never again once it was shown on this device. */
export function requestNotificationPrompt(): void {
  if (isRequested || !isNotificationPromptOpen()) return;
  isRequested = true;
  if (opener) opener();
  else isWaiting = true;
}

/** Whoever shows the question. It is called at once when somebody has asked already. */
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

/** Until it was shown in any tab, or the person has decided in the settings. */
export const isNotificationPromptOpen = (): boolean =>
  readLocal(PUSH_PROMPT_SHOWN_KEY) !== '1' && notificationPermission() === 'default';

export const markWebPushPromptShown = (): void => void writeLocal(PUSH_PROMPT_SHOWN_KEY, '1');
