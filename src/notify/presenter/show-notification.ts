import { sleep } from '#src/core/clock.ts';
import { isDesktopShell } from '#src/core/desktop/desktop-shell.ts';
import type { NotifyCandidate } from '#src/core/wire/notify-candidates.ts';
import { hasActivePushSubscription, hasHostPush } from '../push/host-push.ts';
import { isPushSetKnown } from '../push/sync/last-push-set.ts';
import { correctNotification } from '../text/room-lines.ts';

/** A worker that has not begun by then may never do so. */
const WORKER_WAIT_MS = 10_000;

export interface ShowControls {
  /** Whether this is the page's to show although the service worker notifies of what is pushed. */
  readonly allowActivePush: () => boolean;
  /** Asked right before it is shown: somebody else may have done it meanwhile. */
  readonly shouldAbort: () => boolean;
  /** Called when nothing can come in between any more. */
  readonly onPresenting: () => void;
}

/**
 * Shows a notification of the operating system: through the service worker where there is one, else from the page, which
 * then has to answer a click. Null when it is not shown.
 */
export async function presentNotification(
  title: string,
  options: NotificationOptions,
  { allowActivePush, onPresenting, shouldAbort }: ShowControls,
): Promise<Notification | null | undefined> {
  if (shouldAbort()) return null;
  const isLeftToPush = async (registration: ServiceWorkerRegistration | undefined) =>
    registration !== undefined && !allowActivePush() && (await isPushActive(registration));
  try {
    const registration = await workerRegistration();
    if (await isLeftToPush(registration)) return null;
    const ready = registration && (await whenReady(registration));
    if (ready) {
      if (shouldAbort() || (await isLeftToPush(ready))) return null;
      onPresenting();
      await ready.showNotification(title, options);
      return undefined;
    }
  } catch {
    // The worker may have gone. The page shows it, unless push could do so as well.
    try {
      if (await isLeftToPush(await workerRegistration())) return null;
    } catch {
      return null;
    }
  }
  if (shouldAbort()) return null;
  onPresenting();
  return new Notification(title, options);
}

/** For those that the service worker shows, be it for this page or by itself. */
export async function correctWorkerNotifications(
  tag: string,
  correction: NotifyCandidate,
  text: string | undefined,
): Promise<void> {
  const registration = await workerRegistration();
  for (const shown of (await registration?.getNotifications({ tag })) ?? []) {
    await correctNotification(shown, correction, text, (...words) => registration?.showNotification(...words));
  }
}

/** Whether nobody but this page notifies. When that can't be told, somebody else may. */
export async function isPushInactive(): Promise<boolean> {
  try {
    const registration = await workerRegistration();
    return !registration || !(await isPushActive(registration));
  } catch {
    return false;
  }
}

/**
 * Browsers without push have workers without a push manager: there the page alone notifies. So it does while the browser
 * has a subscription of which the push service could not be told.
 */
const isPushActive = async (registration: ServiceWorkerRegistration): Promise<boolean> =>
  isPushSetKnown() &&
  (hasHostPush() || 'pushManager' in registration) &&
  (await hasActivePushSubscription(registration));

/** The desktop shell shows the page's own notifications. */
const workerRegistration = async (): Promise<ServiceWorkerRegistration | undefined> =>
  !isDesktopShell() && 'serviceWorker' in navigator ? navigator.serviceWorker.getRegistration() : undefined;

const whenReady = async (registration: ServiceWorkerRegistration): Promise<ServiceWorkerRegistration | undefined> =>
  registration.active
    ? registration
    : Promise.race([navigator.serviceWorker.ready, sleep(WORKER_WAIT_MS).then(() => undefined)]);
