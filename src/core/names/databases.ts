// Names of the browser's databases, caches and broadcast channels.

/** Everything that the device database consists of. */
export const DATABASE_PREFIX = 'ostrel:';
export const tenantDatabaseName = (tenantId: string) => `${DATABASE_PREFIX}t:${tenantId}`;
export const KV_DATABASE = `${DATABASE_PREFIX}kv`;
/** The phone shells bring a database of their own, under this name of a plugin. */
export const DATABASE_PLUGIN = 'SarvikDB';
/** Earlier builds had the same databases under another prefix, and these two beside them. */
export const FORMER_DATABASE_PREFIX = 'sarvik:';
export const FORMER_SINGLE_DATABASES: readonly string[] = ['sarvik-push-state', 'sarvik-sw-vault'];
export const isFormerDatabase = (name: string): boolean =>
  name.startsWith(FORMER_DATABASE_PREFIX) || FORMER_SINGLE_DATABASES.includes(name);
/** Those that every installation of an earlier build had; a wipe of the device takes them too. */
export const LEGACY_DATABASE_NAMES: readonly string[] = [
  ...['kv', 't:main', 't:t2park', 't:svc'].map((name) => `${FORMER_DATABASE_PREFIX}${name}`),
  ...FORMER_SINGLE_DATABASES,
];
/** Still earlier builds had a database for each purpose. */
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
/** Folders of the browser's private file system. The first held the database of an earlier build. */
export const FORMER_DATABASE_FOLDER = '.sarvik-sqlite';
export const CALL_RECORDINGS_FOLDER = 'sarvik-call-recordings';
export const PRIVATE_FOLDERS: readonly string[] = [FORMER_DATABASE_FOLDER, CALL_RECORDINGS_FOLDER];
/** One tab at a time moves them to their present names. */
export const FORMER_DATABASES_LOCK = 'ostrel:legacy-rename';
export const PUSH_STATE_DATABASE = 'ostrel-push-state';
/** Holds the key with which page and service worker share what notifies. */
export const WORKER_VAULT_DATABASE = 'ostrel-sw-vault';
/** Cache Storage held the same notes in earlier builds. */
export const FORMER_PUSH_STATE_CACHE = 'sarvik-push-state-v1';
/** Holds the non-extractable key that seals secrets at rest. */
export const VAULT_DATABASE = 'ostrel-vault';

export const WIRE_BUS_CHANNEL = 'sarvik-wire-bus';
export const FORGOTTEN_IDS_CHANNEL = 'ostrel-forgotten-ids';
export const KV_CHANGES_CHANNEL = 'ostrel-kv-changes';

/** Cached responses of media, by the hash of their bytes. */
export const MEDIA_CACHE_NAME = 'ostrel-media-v1';
export const FORMER_MEDIA_CACHE_NAME = 'sarvik-media-v1';
/** Files that other programs have shared with this one, until a composer has them. */
export const SHARE_INBOX_CACHE = 'ostrel-share-inbox';

/** The tenants that hold what this device has opened of a community. */
export const COMMUNITY_TENANT_PREFIX = 't2:';
export const communityStoreTenant = (communityId: string) => `${COMMUNITY_TENANT_PREFIX}${communityId}`;
/** The tenants that hold the private messages of an account. */
export const DM_TENANT_PREFIX = 'dm17:';
export const dmStoreTenant = (pubkey: string) => `${DM_TENANT_PREFIX}${pubkey}`;
/** The tenant that holds the invites that others have sent to an account. */
export const invitesStoreTenant = (pubkey: string) => `invites:${pubkey}`;

/** Exists only while a page reloads to get the server's page. */
export const RELOAD_MARK_CACHE = 'ostrel-reload-mark';
/** The program's own files, a cache for each build. They belong to no account. */
export const SHELL_CACHE_PREFIX = 'sarvik-shell-';
export const shellCacheName = (buildId: string) => `${SHELL_CACHE_PREFIX}${buildId}`;
