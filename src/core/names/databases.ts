// Names of the browser's databases, caches and broadcast channels.

/** The prefix of all databases of the device database. */
export const DATABASE_PREFIX = 'ostrel:';
export const tenantDatabaseName = (tenantId: string) => `${DATABASE_PREFIX}t:${tenantId}`;
export const KV_DATABASE = `${DATABASE_PREFIX}kv`;
/** The phone shells' own database is a plugin with this name. */
export const DATABASE_PLUGIN = 'SarvikDB';
/** Earlier builds had the same databases under another prefix, and these two besides. */
export const FORMER_DATABASE_PREFIX = 'sarvik:';
export const FORMER_SINGLE_DATABASES: readonly string[] = ['sarvik-push-state', 'sarvik-sw-vault'];
export const isFormerDatabase = (name: string): boolean =>
  name.startsWith(FORMER_DATABASE_PREFIX) || FORMER_SINGLE_DATABASES.includes(name);
/** Databases that every installation of an earlier build had. Wiping the device deletes them too. */
export const LEGACY_DATABASE_NAMES: readonly string[] = [
  ...['kv', 't:main', 't:t2park', 't:svc'].map((name) => `${FORMER_DATABASE_PREFIX}${name}`),
  ...FORMER_SINGLE_DATABASES,
];
/** Even earlier builds had a separate database for each purpose. */
export const RETIRED_DATABASES: readonly string[] = [
  'sarvik-tavrine-cache',
  'sarvik-decrypt-cache',
  'sarvik-tavrine-invites',
  'sarvik-dm17-rumors',
  'sarvik-tavrine-rumors',
  'sarvik-events',
  'sarvik-relay-provenance',
  'sarvik-tavrine-pending',
];
/** Folders of the browser's private file system (OPFS). The first held the database of an earlier build. */
export const FORMER_DATABASE_FOLDER = '.sarvik-sqlite';
export const CALL_RECORDINGS_FOLDER = 'sarvik-call-recordings';
export const PRIVATE_FOLDERS: readonly string[] = [FORMER_DATABASE_FOLDER, CALL_RECORDINGS_FOLDER];
/** Lets one tab at a time move the former databases to their present names. */
export const FORMER_DATABASES_LOCK = 'ostrel:legacy-rename';
export const PUSH_STATE_DATABASE = 'ostrel-push-state';
/** Holds the key with which the page and the service worker encrypt the data for notifications that they share. */
export const WORKER_VAULT_DATABASE = 'ostrel-sw-vault';
/** Earlier builds kept the same data in Cache Storage. */
export const FORMER_PUSH_STATE_CACHE = 'sarvik-push-state-v1';
/** Holds the non-extractable key that seals secrets at rest. */
export const VAULT_DATABASE = 'ostrel-vault';

export const WIRE_BUS_CHANNEL = 'sarvik-wire-bus';
export const FORGOTTEN_IDS_CHANNEL = 'ostrel-forgotten-ids';
export const KV_CHANGES_CHANNEL = 'ostrel-kv-changes';

/** Cached responses of media, by the hash of their bytes. */
export const MEDIA_CACHE_NAME = 'ostrel-media-v1';
export const FORMER_MEDIA_CACHE_NAME = 'sarvik-media-v1';
/** Files that other apps have shared with this one, until a composer takes them. */
export const SHARE_INBOX_CACHE = 'ostrel-share-inbox';

/** Tenants with the decrypted events of communities. */
export const COMMUNITY_TENANT_PREFIX = 't2:';
export const communityStoreTenant = (communityId: string) => `${COMMUNITY_TENANT_PREFIX}${communityId}`;
/** Tenants with an account's private messages. */
export const DM_TENANT_PREFIX = 'dm17:';
export const dmStoreTenant = (pubkey: string) => `${DM_TENANT_PREFIX}${pubkey}`;
/** The tenant with the invites that an account has received. */
export const invitesStoreTenant = (pubkey: string) => `invites:${pubkey}`;

/** Exists only while a page reloads to get the newest page from the server. */
export const RELOAD_MARK_CACHE = 'ostrel-reload-mark';
/** The app's own files, one cache per build. They belong to no account. */
export const SHELL_CACHE_PREFIX = 'sarvik-shell-';
export const shellCacheName = (buildId: string) => `${SHELL_CACHE_PREFIX}${buildId}`;
