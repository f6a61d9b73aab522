// Measures the storage that the app uses on this device, grouped in terms that users know, and clears the caches among
// it.
import { isAndroid, isNativePlatform } from '#src/core/config/platform.ts';
import type { DbUsage } from '#src/core/contracts/store.ts';
import { clearDesktopWebCache, getDesktopWebCacheSize } from '#src/core/desktop/desktop-settings.ts';
import { isDesktopShell } from '#src/core/desktop/desktop-shell.ts';
import { clearMediaCache, mediaCacheStats } from '#src/core/media/media-cache.ts';
import {
  CALL_RECORDINGS_FOLDER,
  COMMUNITY_TENANT_PREFIX,
  FORMER_DATABASE_FOLDER,
  RETIRED_DATABASES,
} from '#src/core/names/databases.ts';
import { nativePlugin } from '#src/core/native/native-plugin.ts';
import { deleteDatabases } from '#src/core/store/delete-databases.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { STORE_TENANTS } from '#src/core/store/tenants.ts';
import { emptyPrivateFolder, privateFolderUsage } from './private-folders.ts';

export type CacheId = 'media' | 'notificationAvatars' | 'webCache' | 'callRecordings' | 'legacy';
export type DataId = 'dms' | 'communities' | 'servers' | 'profiles' | 'otherData' | 'settings';

export interface CacheUsage {
  readonly id: CacheId;
  /** Undefined if unknown, here and below. */
  readonly bytes?: number | undefined;
  readonly clearable: boolean;
}

export interface DataUsage {
  readonly id: DataId;
  /** The number of events. */
  readonly count?: number;
  readonly bytes?: number | undefined;
  readonly parts?: readonly DataPart[];
}

export interface DataPart {
  readonly id: string;
  readonly bytes: number;
  readonly entries?: number;
}

export interface StorageUsage {
  readonly caches: readonly CacheUsage[];
  readonly data: readonly DataUsage[];
  readonly totalBytes?: number | undefined;
  /** The maximum that this browser allows. */
  readonly quotaBytes?: number | undefined;
}

interface PhoneUsage {
  readonly avatars?: number;
  readonly webCache?: number;
}

const phoneStorage = nativePlugin<{
  usage(): Promise<PhoneUsage>;
  clear(options: { kind: 'avatars' | 'webCache' }): Promise<void>;
}>('SarvikStorage');

/** Values that can't be measured are undefined; the others are still returned. */
export async function storageUsage(): Promise<StorageUsage> {
  const [estimate, database, phone, desktopCache, recordings, formerFolder, databases] = await Promise.all([
    orElse<StorageEstimate>(() => navigator.storage.estimate(), {}),
    orElse<DbUsage>(() => getLocalDb().usage(), { tenants: [] }),
    orElse<PhoneUsage>(() => phoneStorage.usage(), {}),
    orElse(getDesktopWebCacheSize, null),
    privateFolderUsage(CALL_RECORDINGS_FOLDER),
    privateFolderUsage(FORMER_DATABASE_FOLDER),
    orElse(() => indexedDB.databases(), []),
  ]);
  const media = mediaCacheStats();
  const webCache = (isAndroid() ? phone.webCache : desktopCache) ?? undefined;
  const hasFormerDatabase = databases.some(({ name = '' }) => RETIRED_DATABASES.includes(name));
  const caches: CacheUsage[] = [{ id: 'media', bytes: media.bytes, clearable: media.entries > 0 }];
  if (phone.avatars !== undefined) {
    caches.push({ id: 'notificationAvatars', bytes: phone.avatars, clearable: phone.avatars > 0 });
  }
  if (webCache !== undefined) caches.push({ id: 'webCache', bytes: webCache, clearable: webCache > 0 });
  if (recordings && recordings.entries > 0) {
    caches.push({ id: 'callRecordings', bytes: recordings.bytes, clearable: true });
  }
  if (formerFolder || hasFormerDatabase) {
    caches.push({ id: 'legacy', bytes: hasFormerDatabase ? undefined : formerFolder?.bytes, clearable: true });
  }
  const outside = (database.fileBytes ?? 0) + (phone.avatars ?? 0) + (webCache ?? 0);
  return {
    caches,
    data: storageDataRows(database, localStorageBytes()),
    totalBytes: estimate.usage === undefined ? undefined : estimate.usage + outside,
    quotaBytes: isNativePlatform() || isDesktopShell() ? undefined : estimate.quota,
  };
}

const CLEAR: Readonly<Record<CacheId, () => Promise<void>>> = {
  media: clearMediaCache,
  notificationAvatars: () => phoneStorage.clear({ kind: 'avatars' }),
  webCache: () => (isAndroid() ? phoneStorage.clear({ kind: 'webCache' }) : clearDesktopWebCache()),
  callRecordings: () => emptyPrivateFolder(CALL_RECORDINGS_FOLDER),
  legacy: async () => {
    await orElse(async () => {
      const root = await navigator.storage.getDirectory();
      await root.removeEntry(FORMER_DATABASE_FOLDER, { recursive: true });
    }, undefined);
    await deleteDatabases(RETIRED_DATABASES);
  },
};

export const clearStorageCache = (id: CacheId): Promise<void> => CLEAR[id]();

const TENANT_GROUPS: readonly DataId[] = ['dms', 'communities', 'servers', 'profiles', 'otherData'];

export function storageDataRows(database: DbUsage, localBytes: number): DataUsage[] {
  const rows = TENANT_GROUPS.map((id): DataUsage & { readonly count: number } => {
    const tenants = database.tenants.filter((tenant) => tenantStorageGroup(tenant.id) === id);
    const isMeasured = tenants.every(({ bytes }) => bytes !== undefined);
    return {
      id,
      count: tenants.reduce((sum, { rumors }) => sum + rumors, 0),
      bytes: isMeasured ? tenants.reduce((sum, { bytes = 0 }) => sum + bytes, 0) : undefined,
    };
  });
  const { kv } = database;
  const groups = kv?.groups.map(({ group, entries, bytes }) => ({ id: group, entries, bytes })) ?? [];
  const parts = [{ id: 'localStorage', bytes: localBytes }, ...groups].filter(({ bytes }) => bytes > 0);
  return [
    ...rows.filter(({ id, count }) => id !== 'otherData' || count > 0),
    {
      id: 'settings',
      bytes: localBytes + (kv?.bytes ?? 0),
      ...(kv && { parts: parts.toSorted((one, other) => other.bytes - one.bytes) }),
    },
  ];
}

function tenantStorageGroup(tenantId: string): DataId {
  if (tenantId.startsWith('dm17:')) return 'dms';
  if (tenantId.startsWith(COMMUNITY_TENANT_PREFIX) || tenantId === STORE_TENANTS.t2Park) return 'communities';
  if (tenantId.startsWith('nip29:')) return 'servers';
  return tenantId === STORE_TENANTS.main ? 'profiles' : 'otherData';
}

const UNITS = ['byte', 'kilobyte', 'megabyte', 'gigabyte', 'terabyte'] as const;

/** In steps of 1000, which is how devices state their storage. */
export function formatStorageBytes(
  formatNumber: (value: number, options: Intl.NumberFormatOptions) => string,
  bytes: number,
): string {
  let value = Math.max(0, bytes);
  let step = 0;
  while (value >= 1000 && step < UNITS.length - 1) {
    value /= 1000;
    step += 1;
  }
  return formatNumber(value, {
    style: 'unit',
    unit: UNITS[step] ?? 'byte',
    // In some languages the short form of "byte" has no plural.
    unitDisplay: step > 0 ? 'short' : 'long',
    maximumFractionDigits: step > 0 && value < 10 ? 1 : 0,
  });
}

/** Local storage uses two bytes per character. */
function localStorageBytes(): number {
  try {
    return Object.entries(localStorage).reduce((sum, [key, text]) => sum + 2 * (key.length + String(text).length), 0);
  } catch {
    return 0;
  }
}

async function orElse<Value>(measure: () => Promise<Value>, neutral: Value): Promise<Value> {
  try {
    return await measure();
  } catch {
    return neutral; // The device doesn't support it.
  }
}
