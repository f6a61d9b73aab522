import { useEffect, useLayoutEffect, useSyncExternalStore, type ReactNode } from 'react';
import { claimLegacyAccountConfig } from '#src/core/config/account-config.ts';
import { getActivePubkey, subscribeActivePubkey } from '#src/core/config/active-account.ts';
import { DEFAULT_APP_CONFIG, type AppConfig } from '#src/core/config/app-config.ts';
import { AppContext, type AppContextValue } from '#src/core/config/app-context.ts';
import { isIos } from '#src/core/config/platform.ts';
import { parseStoredAppConfig, writeStoredAppConfig } from '#src/core/config/stored-app-config.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { accountScopedKey } from '#src/core/names/storage-keys.ts';
import type { StoredValue } from '#src/core/stored-value.ts';
import { useStoredValue } from '#src/core/use-local-storage.ts';
import { useDocumentTheme } from './document-theme.ts';
import { PanelWidthApplier, ThemeBackgroundApplier, ThemeFontsApplier } from './theme-appliers.tsx';
import { useThemePreview } from './theme-preview.ts';

export interface AppProviderProps {
  readonly storageKey: string;
  /** Called with the account's proof-of-work target, or `undefined`, before the first paint. */
  readonly onPowDifficulty?: (difficulty: number | undefined) => void;
  readonly children: ReactNode;
}

const STORED_FORMAT = { deserialize: parseStoredAppConfig, serialize: writeStoredAppConfig };

/** Provides the active account's settings and applies its theme to the page. */
export function AppProvider({ storageKey, onPowDifficulty, children }: AppProviderProps) {
  const pubkey = useSyncExternalStore(subscribeActivePubkey, getActivePubkey, () => null);
  const stored = useStoredValue(claimConfigKey(storageKey, pubkey), DEFAULT_APP_CONFIG, STORED_FORMAT);
  const config = useSyncExternalStore(stored.subscribe, stored.read);
  const preview = useThemePreview();
  const displayed: AppConfig = preview ? { ...config, theme: 'custom', customTheme: preview.config } : config;

  useDocumentTheme(displayed);
  useLayoutEffect(() => onPowDifficulty?.(config.powDifficulty), [onPowDifficulty, config.powDifficulty]);
  useEffect(() => document.documentElement.setAttribute('data-theme-ready', 'true'), []);

  return (
    <AppContext value={settingsIn(stored)}>
      <ThemeBackgroundApplier config={displayed} />
      <ThemeFontsApplier config={displayed} />
      <PanelWidthApplier config={config} />
      {children}
    </AppContext>
  );
}

/**
 * The storage key of the account's settings. Claims settings of older versions first, which must happen before the
 * first read and can be repeated.
 */
function claimConfigKey(storageKey: string, pubkey: Pubkey | null): string {
  if (pubkey) claimLegacyAccountConfig(storageKey, pubkey);
  return accountScopedKey(storageKey, pubkey);
}

function settingsIn({ change, read, subscribe }: StoredValue<AppConfig>): AppContextValue {
  if (!isIos()) return { getConfig: read, updateConfig: change, subscribe };
  // Apple's App Store rules forbid zaps. The stored setting is preserved for the account's other devices.
  return {
    getConfig: () => ({ ...read(), zapsEnabled: false }),
    updateConfig: (next) =>
      change(next instanceof Function ? next : (current) => ({ ...next, zapsEnabled: current.zapsEnabled })),
    subscribe,
  };
}
