import { useEffect, useState } from 'react';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import { markSchemaCurrent, pendingMigrations, readSchemaVersion } from './run-local-migrations.ts';

const MigrationScreen = lazyPart('elsewhere', async () => (await import('./migration-screen.tsx')).MigrationScreen);

/** Appears only if older versions have left data to migrate. */
export function DbMigrationGate() {
  const [isNeeded, setIsNeeded] = useState(false);
  useEffect(() => {
    // If the check fails, the next start repeats it.
    check().then(setIsNeeded, () => {});
  }, []);
  return (
    isNeeded && (
      <SeldomPart>
        <MigrationScreen onDone={() => setIsNeeded(false)} />
      </SeldomPart>
    )
  );
}

async function check(): Promise<boolean> {
  const { kv } = getLocalDb();
  const steps = await pendingMigrations(kv, await readSchemaVersion(kv));
  if (steps.length === 0) await markSchemaCurrent(kv);
  return steps.length > 0;
}
