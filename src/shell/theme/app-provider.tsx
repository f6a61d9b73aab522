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
  /** Hears which proof-of-work target the account has set, none included, before anything is drawn. */
  readonly onPowDifficulty?: (difficulty: number | undefined) => void;
  readonly children: ReactNode;
}

const STORED_FORMAT = { deserialize: parseStoredAppConfig, serialize: writeStoredAppConfig };

/** Holds the settings of the active account, and gives the page their look. */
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

/** Where the account's settings are kept. Claiming has to come before the first read, and doing it again changes nothing. */
function claimConfigKey(storageKey: string, pubkey: Pubkey | null): string {
  if (pubkey) claimLegacyAccountConfig(storageKey, pubkey);
  return accountScopedKey(storageKey, pubkey);
}

function settingsIn({ change, read, subscribe }: StoredValue<AppConfig>): AppContextValue {
  if (!isIos()) return { getConfig: read, updateConfig: change, subscribe };
  // The iOS store allows no zaps. The account's own choice stays for its other devices, whatever is written here.
  return {
    getConfig: () => ({ ...read(), zapsEnabled: false }),
    updateConfig: (next) =>
      change(next instanceof Function ? next : (current) => ({ ...next, zapsEnabled: current.zapsEnabled })),
    subscribe,
  };
}
