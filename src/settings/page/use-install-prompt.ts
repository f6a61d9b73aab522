import { useSyncExternalStore } from 'react';
import { isIosDevice, isStandalone } from '#src/core/config/platform.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';

interface InstallOffer extends Event {
  prompt(): Promise<unknown>;
  readonly userChoice: Promise<{ readonly outcome: 'accepted' | 'dismissed' }>;
}

/** The script `public/boot/standalone.js` stores the browser's install prompt here before the browser shows it. */
const page = globalThis as { installOffer?: InstallOffer | undefined };
const changes = new Listeners();

/** Whether the app can be installed from here, with the browser's prompt or manually. */
export function useInstallPrompt() {
  const offer = useSyncExternalStore(subscribe, () => page.installOffer);
  return {
    canInstall: offer !== undefined,
    needsManualInstall: isIosDevice() && !isStandalone(),
    /** The prompt can only be used once. Resolves to undefined when there is none. */
    install: async () => {
      if (!offer) return undefined;
      await offer.prompt();
      const { outcome } = await offer.userChoice;
      if (page.installOffer === offer) forgetOffer();
      return outcome;
    },
  };
}

function subscribe(listener: () => void): Release {
  const stopListening = changes.subscribe(listener);
  window.addEventListener('beforeinstallprompt', listener);
  window.addEventListener('appinstalled', forgetOffer);
  return () => {
    stopListening();
    window.removeEventListener('beforeinstallprompt', listener);
    window.removeEventListener('appinstalled', forgetOffer);
  };
}

function forgetOffer(): void {
  page.installOffer = undefined;
  changes.notify();
}
