// Reads the system notifications that the open program shows.
import type { Page } from 'playwright-core';

/**
 * Chromium loses a notification if `getNotifications` is called while it is being shown, so this makes the two calls
 * wait for each other.
 */
export function takeTurns(): void {
  const methods = ServiceWorkerRegistration.prototype;
  for (const name of ['getNotifications', 'showNotification'] as const) {
    const work = methods[name] as (...input: unknown[]) => Promise<unknown>;
    const inTurn = function (this: ServiceWorkerRegistration, ...input: unknown[]) {
      performance.mark(name);
      return navigator.locks.request('notifications', () => work.apply(this, input));
    };
    Object.assign(methods, { [name]: inTurn });
  }
}

/** How many notifications the page has shown, including those that were replaced. */
export const countShownBy = (page: Page): Promise<number> =>
  page.evaluate(() => performance.getEntriesByName('showNotification').length);

interface Shown {
  readonly title: string;
  readonly body: string;
  readonly path: string;
}

/** The notifications that the system currently shows. */
export const shownOn = (page: Page): Promise<Shown[]> =>
  page.evaluate(async () => {
    const registration = await navigator.serviceWorker.getRegistration();
    const notifications = (await registration?.getNotifications()) ?? [];
    return notifications.map(({ body, data, title }) => ({ title, body, path: (data as { url: string }).url }));
  });
