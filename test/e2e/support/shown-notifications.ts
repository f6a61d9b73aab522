// Reads the system notifications that the open program shows.
import type { Page } from 'playwright-core';

/**
 * Makes Chromium show notifications until they are closed. Otherwise it closes them after 25 seconds, and loses those
 * that are being shown while `getNotifications` is called.
 */
export function keepNotifications(): void {
  const methods = ServiceWorkerRegistration.prototype;
  for (const name of ['getNotifications', 'showNotification'] as const) {
    const work = methods[name] as (...input: unknown[]) => Promise<unknown>;
    const inTurn = function (this: ServiceWorkerRegistration, ...input: unknown[]) {
      performance.mark(name);
      if (name === 'showNotification') input[1] = { ...(input[1] as NotificationOptions), requireInteraction: true };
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
