/*
 * Determines which curators apply and whether listings by everyone may be shown instead. The
 * install source, a build setting, the login and the account's own setting all have a say, and
 * resolveCuration receives the combined answer.
 */
import { useQuery } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { getBuildConfig } from '#src/core/config/build-config.ts';
import { isAndroid, isIos } from '#src/core/config/platform.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import { isNativePluginAvailable, nativePlugin } from '#src/core/native/native-plugin.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { type Curation, resolveCuration } from './curation-source.ts';

const WEB_READY_PLUGIN = 'WebReady';
/** App stores are responsible for an app's content and have rules for it. */
const STORE_INSTALLERS: readonly string[] = [
  'com.android.vending',
  'com.amazon.venezia',
  'com.sec.android.app.samsungapps',
  'com.huawei.appmarket',
];

const webReady = nativePlugin<{ getInstallerSource(): Promise<{ readonly packageName?: string } | undefined> }>(
  WEB_READY_PLUGIN,
);

/**
 * iOS is decided without a lookup. The plugin is called only on Android and only if it is
 * available; other platforms don't count as store installs.
 */
async function isStoreInstall(): Promise<boolean> {
  if (isIos()) return true;
  if (!isAndroid() || !isNativePluginAvailable(WEB_READY_PLUGIN)) return false;
  const source = await webReady.getInstallerSource().catch(() => undefined);
  return STORE_INSTALLERS.includes(source?.packageName ?? '');
}

/**
 * Case and surrounding spaces don't matter, so " Off " also switches it off. A missing setting
 * doesn't.
 */
const isSwitchedOff = (): boolean => getBuildConfig('DISCOVER_UNFILTERED')?.trim().toLowerCase() === 'off';

/** Whether Discover may show listings by everyone. `false` until it is known where the app was installed from. */
export function useUnfilteredDiscoverAllowed(): boolean {
  // The default of `true` applies while the lookup runs and also if it fails. With both times
  // unlimited, one successful answer serves as long as the query client exists.
  const { data: isFromStore = true } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: ['store-install'],
    queryFn: isStoreInstall,
    staleTime: Infinity,
    gcTime: Infinity,
  });
  return !isFromStore && !isSwitchedOff();
}

/** The curators that the account has chosen. */
export function useDiscoverCuration(): Curation {
  const { user } = useCurrentUser();
  const { discoverCuration, discoverUnfiltered } = useSettings(['discoverCuration', 'discoverUnfiltered']);
  const isAllowed = useUnfilteredDiscoverAllowed();
  // All three conditions must hold, so the account's setting has no effect where the app doesn't
  // allow it or nobody is logged in.
  return resolveCuration(discoverCuration, isAllowed && user !== undefined && discoverUnfiltered);
}
