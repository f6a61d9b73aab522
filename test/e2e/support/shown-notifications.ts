// What the system shows of the open program.
import type { Page } from 'playwright-core';

/** Chromium loses a notification that is shown while somebody asks which ones there are. So each waits for the other. */
export function takeTurns(): void {
  const methods = ServiceWorkerRegistration.prototype;
  for (const name of ['getNotifications', 'showNotification'] as const) {
    const work = methods[name] as (...input: unknown[]) => Promise<unknown>;
    const inTurn = function (this: ServiceWorkerRegistration, ...input: unknown[]) {
      return navigator.locks.request('notifications', () => work.apply(this, input));
    };
    Object.assign(methods, { [name]: inTurn });
  }
}

interface Shown {
  readonly title: string;
  readonly body: string;
  readonly path: string;
}

/** The notifications that the system shows now. */
export const shownOn = (page: Page): Promise<Shown[]> =>
  page.evaluate(async () => {
    const registration = await navigator.serviceWorker.getRegistration();
    const notifications = (await registration?.getNotifications()) ?? [];
    return notifications.map(({ body, data, title }) => ({ title, body, path: (data as { url: string }).url }));
  });
