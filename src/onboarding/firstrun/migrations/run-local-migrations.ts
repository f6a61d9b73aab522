import type { KvStore } from '#src/core/contracts/store.ts';
import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { LOCAL_SCHEMA_VERSION, SCHEMA_VERSION_KEY } from '#src/core/names/kv-prefixes.ts';
import { LOCAL_MIGRATIONS, type LocalMigration } from './local-migrations.ts';

export interface MigrationProgress {
  readonly label: MessageDescriptor;
  readonly done: number;
  readonly total: number;
}

/** Undefined if there is none, or if it can't be read. */
export async function readSchemaVersion(kv: KvStore): Promise<number | undefined> {
  const version = await kv.get(SCHEMA_VERSION_KEY).catch(() => undefined);
  return Number.isInteger(version) ? (version as number) : undefined;
}

/** The migrations that a database of this version still needs. None if it comes from a newer version of the app. */
export async function pendingMigrations(kv: KvStore, version = 0): Promise<readonly LocalMigration[]> {
  const steps = LOCAL_MIGRATIONS.filter(({ to }) => to > version && version <= LOCAL_SCHEMA_VERSION);
  const areNeeded = await Promise.all(steps.map((step) => step.needed(kv).catch(() => true)));
  return steps.filter((_, index) => areNeeded[index]);
}

/** Marks the schema as current if older versions have left nothing to migrate. */
export async function markNewSchema(kv: KvStore): Promise<void> {
  const version = await readSchemaVersion(kv);
  if (version === undefined && (await pendingMigrations(kv)).length === 0) await markSchemaCurrent(kv);
}

export async function markSchemaCurrent(kv: KvStore): Promise<void> {
  const version = (await readSchemaVersion(kv)) ?? 0;
  if (version < LOCAL_SCHEMA_VERSION) await kv.set(SCHEMA_VERSION_KEY, LOCAL_SCHEMA_VERSION);
}

/** Resolves to false if a migration has failed. The next start continues there. */
export async function runLocalMigrations(
  kv: KvStore,
  onProgress: (progress: MigrationProgress) => void,
): Promise<boolean> {
  const steps = await pendingMigrations(kv, await readSchemaVersion(kv));
  try {
    for (const [done, step] of steps.entries()) {
      onProgress({ label: step.label, done, total: steps.length });
      await step.run(kv);
      await kv.set(SCHEMA_VERSION_KEY, step.to);
    }
    await markSchemaCurrent(kv);
    return true;
  } catch (error) {
    console.warn('The device database could not be brought up to date:', error);
    return false;
  }
}
