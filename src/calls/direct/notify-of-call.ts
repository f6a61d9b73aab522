import { nowMs } from '#src/core/clock.ts';
import { isNativePlatform } from '#src/core/config/platform.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { requestDesktopAttention } from '#src/core/desktop/desktop-window.ts';
import { isPageInUse } from '#src/core/wire/active-rooms.ts';
import { callNotificationTag } from '#src/dm/calls/call-notification.ts';
import { foregroundNotificationsEnabled } from '#src/notify/foreground/foreground-intent.ts';
import { authorIdentity, lookUpPeople, type PeopleSources } from '#src/notify/identities/author-identity.ts';
import { presentNotification } from '#src/notify/presenter/show-notification.ts';
import { NOTIFICATION_BADGE, NOTIFICATION_ICON } from '#src/notify/text/notification-text.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import type { DmCallOffer } from './call-signals.ts';

/**
 * Shows a system notification if the page is in the background, where browsers may also block the ring tone. Closes it
 * on release, and that of the service worker. The phone's own service notifies there.
 */
export function notifyOfCall(
  { author, callId }: Pick<DmCallOffer, 'author' | 'callId'>,
  text: string,
  people: PeopleSources,
): Release {
  if (isNativePlatform()) return () => {};
  const tag = callNotificationTag(callId);
  /** The service worker may have notified before. */
  const workerTags = [tag, callNotificationTag()];
  const isInUse = isPageInUse();
  // In the background, the page's notification replaces the one with the same tag.
  closeByWorker(isInUse ? workerTags : workerTags.slice(1)).catch(() => {});
  let isOver = false;
  const show = async () => {
    await lookUpPeople(people, [author]);
    const { name } = await authorIdentity(people, author);
    return presentNotification(
      name,
      {
        body: text,
        icon: NOTIFICATION_ICON,
        badge: NOTIFICATION_BADGE,
        silent: true,
        tag,
        data: { url: buildRoutePath({ kind: 'dm', peer: author }), newestMs: nowMs() },
      },
      { allowActivePush: () => true, shouldAbort: () => isOver, onPresenting: () => {} },
    );
  };
  const showing = isInUse || !foregroundNotificationsEnabled() ? Promise.resolve(undefined) : show();
  const follow = (shown: Notification | null | undefined) => {
    if (!shown) return;
    shown.onclick = () => window.focus();
    requestDesktopAttention();
  };
  showing.then(follow).catch(() => {}); // The page still rings.
  return () => {
    isOver = true;
    showing.then((shown) => shown?.close() ?? closeByWorker(workerTags)).catch(() => {}); // The user can close it.
  };
}

async function closeByWorker(tags: readonly string[]): Promise<void> {
  const registration = await (navigator.serviceWorker as ServiceWorkerContainer | undefined)?.getRegistration();
  for (const tag of tags) for (const shown of (await registration?.getNotifications({ tag })) ?? []) shown.close();
}
