// Opens pages requested from outside of the app: links received by a shell, tapped notifications, shared content.
import { useEffect } from 'react';
import { isNativePlatform } from '#src/core/config/platform.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { isDesktopShell } from '#src/core/desktop/desktop-shell.ts';
import { onDesktopDeepLink } from '#src/core/desktop/desktop-window.ts';
import { isInAppPath } from '#src/core/native/in-app-path.ts';
import { markDeepLinkConsumed } from '#src/shell/routes/deep-link-moment.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { watchPhoneRequests } from './phone-requests.ts';

type OpenPath = (path: string) => void;

export function OpenRouteListener() {
  const navigate = useNavigate();
  useEffect(() => {
    const open: OpenPath = (path) => {
      if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
      if (path === location.pathname + location.search + location.hash) return;
      markDeepLinkConsumed();
      void navigate(path);
    };
    if (isDesktopShell()) return onDesktopDeepLink((path) => isInAppPath(path) && open(path));
    return isNativePlatform() ? watchPhoneRequests(open) : onNotificationTap(open);
  }, [navigate]);
  return null;
}

/** The service worker waits for an answer. Without one, it opens a new window. */
function onNotificationTap(open: OpenPath): Release {
  const container = navigator.serviceWorker;
  if (!container) return () => {};
  const onMessage = ({ data, ports: [reply] }: MessageEvent<{ type?: unknown; path?: unknown } | null>) => {
    if (data?.type !== 'sarvik-open-route' || !isInAppPath(data.path) || !reply) return;
    open(data.path);
    reply.postMessage({ routed: data.path });
  };
  container.addEventListener('message', onMessage);
  return () => container.removeEventListener('message', onMessage);
}
