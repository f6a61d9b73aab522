import { sleep } from '#src/core/clock.ts';
import { isDesktopShell } from '#src/core/desktop/desktop-shell.ts';
import { NOTIFICATION_LOCK } from '#src/core/names/locks.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { isNotificationHandled, noteNotificationHandled } from '#src/core/store/push-state.ts';
import type { NotifyCandidate } from '#src/core/wire/notify-candidates.ts';
import { hasActivePushSubscription, hasHostPush } from '../push/host-push.ts';
import { isPushSetKnown } from '../push/sync/last-push-set.ts';
import { correctNotification, readLines, type KeptLines, type RoomLine } from '../text/room-lines.ts';

/** A worker that hasn't started within this time may never do so. */
const WORKER_WAIT_MS = 10_000;
/** Browsers load a notification's icon first, for up to 90 seconds if its server doesn't answer. */
const MAX_TURN_MS = 3_000;
/** If the device's database or the browser doesn't answer within this time, the message is shown anyway. */
const STORE_PATIENCE_MS = 1_000;

export interface ShowControls {
  /** Whether the page may show this notification although the service worker handles pushed messages. */
  readonly allowActivePush: () => boolean;
  /** Called right before the notification is shown, because another notifier may have shown it meanwhile. */
  readonly shouldAbort: () => boolean;
  /** Called when nothing can prevent the notification any more. */
  readonly onPresenting: () => void;
}

/**
 * Shows a notification of the operating system: through the service worker if there is one, otherwise from the page,
 * which must then handle clicks. Returns the notification in the latter case, and null if it isn't shown.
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
    // The worker may be gone. The page then shows the notification itself, unless push could do so as well.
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

/** Corrects notifications shown by the service worker, on its own or for this page. */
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

/** Whether only this page notifies. False if that is unknown. */
export async function isPushInactive(): Promise<boolean> {
  try {
    const registration = await workerRegistration();
    return !registration || !(await isPushActive(registration));
  } catch {
    return false;
  }
}

/**
 * Runs the task while no other tab shows a notification: all of them have received the same message, and each
 * notification continues the lines of the previous one. The browser may have suspended the tab whose turn it is, so the
 * task starts when `patience` has ended, at the latest. After `MAX_TURN_MS` the next task may start.
 */
export async function inTurn(patience: Promise<void>, task: () => Promise<void>): Promise<void> {
  let running: Promise<void> | undefined;
  const run = () => (running ??= task());
  const takeTurn = () => Promise.race([run(), sleep(MAX_TURN_MS)]);
  await Promise.race([withTabLock(NOTIFICATION_LOCK, takeTurn).catch(run), patience.then(run)]);
  await running;
}

/** Whether the service worker, another tab or this page before a reload has notified of this message. */
export const isAlreadyShown = (candidate: NotifyCandidate): Promise<boolean> =>
  soon(
    Promise.all(idsOf(candidate).map(isNotificationHandled)).then((handled) => handled.includes(true)),
    false,
  );

/** If it fails, another tab may show the message again. */
export async function noteShown(candidate: NotifyCandidate): Promise<void> {
  await soon(Promise.all(idsOf(candidate).map(noteNotificationHandled)), []);
}

/** The lines of a notification that the service worker shows, on its own or for any tab. */
export const linesOnScreen = (tag: string): Promise<readonly RoomLine[]> =>
  soon(
    workerRegistration().then(async (registration) => {
      const [shown] = (await registration?.getNotifications({ tag })) ?? [];
      return readLines((shown?.data as Partial<KeptLines> | null | undefined) ?? undefined);
    }),
    [],
  );

const soon = <Result>(work: Promise<Result>, otherwise: Result): Promise<Result> =>
  Promise.race([work.catch(() => otherwise), sleep(STORE_PATIENCE_MS).then(() => otherwise)]);

const idsOf = ({ eventId, wrapId = '' }: NotifyCandidate): string[] => [eventId, wrapId].filter(Boolean);

/**
 * In browsers without push, the worker has no push manager, so only the page notifies. The same applies if the browser
 * has a subscription that the push service doesn't know of.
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
