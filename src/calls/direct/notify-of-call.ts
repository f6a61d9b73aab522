import { isNativePlatform } from '#src/core/config/platform.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { requestDesktopAttention } from '#src/core/desktop/desktop-window.ts';
import { isPageInUse } from '#src/core/wire/active-rooms.ts';
import { foregroundNotificationsEnabled } from '#src/notify/foreground/foreground-intent.ts';
import { authorIdentity, lookUpPeople, type PeopleSources } from '#src/notify/identities/author-identity.ts';
import { presentNotification } from '#src/notify/presenter/show-notification.ts';
import { NOTIFICATION_BADGE, NOTIFICATION_ICON } from '#src/notify/text/notification-text.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import type { DmCallOffer } from './call-signals.ts';

/**
 * Shows a system notification if the page is in the background, where browsers may also block the ring tone. Closes it
 * on release. The phone's own service notifies there.
 */
export function notifyOfCall(
  { author, callId }: Pick<DmCallOffer, 'author' | 'callId'>,
  text: string,
  people: PeopleSources,
): Release {
  if (isPageInUse() || isNativePlatform() || !foregroundNotificationsEnabled()) return () => {};
  // Desktops only accept short tags.
  const tag = `call:${callId.slice(0, 16)}`;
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
        data: { url: buildRoutePath({ kind: 'dm', peer: author }) },
      },
      // Calls aren't pushed, so the service worker never notifies of them.
      { allowActivePush: () => true, shouldAbort: () => isOver, onPresenting: () => {} },
    );
  };
  const showing = show();
  const follow = (shown: Notification | null | undefined) => {
    if (!shown) return;
    shown.onclick = () => window.focus();
    requestDesktopAttention();
  };
  showing.then(follow).catch(() => {}); // The page still rings.
  return () => {
    isOver = true;
    showing.then((shown) => shown?.close() ?? closeByWorker(tag)).catch(() => {}); // The user can close it.
  };
}

async function closeByWorker(tag: string): Promise<void> {
  const registration = await (navigator.serviceWorker as ServiceWorkerContainer | undefined)?.getRegistration();
  for (const shown of (await registration?.getNotifications({ tag })) ?? []) shown.close();
}
