// Names of the browser's databases, caches and broadcast channels.

export const tenantDatabaseName = (tenantId: string) => `ostrel:t:${tenantId}`;
export const KV_DATABASE = 'ostrel:kv';
export const PUSH_STATE_DATABASE = 'ostrel-push-state';
/** Holds the non-extractable key that seals secrets at rest. */
export const VAULT_DATABASE = 'ostrel-vault';

export const WIRE_BUS_CHANNEL = 'sarvik-wire-bus';
