import { isNativePlatform } from '#src/core/config/platform.ts';
import { isPush2Configured } from '#src/core/config/push-service.ts';
import { isDesktopShell } from '#src/core/desktop/desktop-shell.ts';
import type { PushUnavailableReason } from '../../types.ts';

export interface PushCapabilities {
  readonly userAgent: string;
  readonly maxTouchPoints: number;
  readonly isSecure: boolean;
  readonly hasServiceWorker: boolean;
  readonly hasPushManager: boolean;
}

/** Why push isn't available in this browser; undefined when it is. */
export function browserPushObstacle(): PushUnavailableReason | undefined {
  if (isNativePlatform()) return 'native-runtime';
  if (isDesktopShell()) return 'desktop';
  return webPushUnavailableReason(isPush2Configured(), {
    userAgent: navigator.userAgent,
    maxTouchPoints: navigator.maxTouchPoints,
    isSecure: globalThis.isSecureContext !== false,
    // The worker only exists in production builds.
    hasServiceWorker: 'serviceWorker' in navigator && import.meta.env.PROD,
    hasPushManager: 'PushManager' in globalThis,
  });
}

function webPushUnavailableReason(
  isConfigured: boolean,
  { hasPushManager, hasServiceWorker, isSecure, maxTouchPoints, userAgent }: PushCapabilities,
): PushUnavailableReason | undefined {
  if (isWebKitBrowser(userAgent, maxTouchPoints)) return 'webkit';
  if (!isConfigured) return 'gateway';
  if (!isSecure) return 'insecure-context';
  if (!hasServiceWorker) return 'service-worker';
  return hasPushManager ? undefined : 'push-manager';
}

const OTHER_ENGINE = /Chrome|Chromium|CriOS|Edg|OPR|Firefox|FxiOS/;

/** All browsers on Apple's phones and tablets, and Safari. Newer tablets report themselves as Macintosh. */
const isWebKitBrowser = (userAgent: string, maxTouchPoints: number): boolean =>
  /iPad|iPhone|iPod/.test(userAgent) ||
  (userAgent.includes('Macintosh') && maxTouchPoints > 1) ||
  (/Version\/[\d.]+.*Safari\//.test(userAgent) && !OTHER_ENGINE.test(userAgent));
