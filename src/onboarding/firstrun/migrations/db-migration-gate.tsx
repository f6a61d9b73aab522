import { useEffect, useState } from 'react';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import { markSchemaCurrent, pendingMigrations, readSchemaVersion } from './run-local-migrations.ts';

const MigrationScreen = lazyPart('elsewhere', async () => (await import('./migration-screen.tsx')).MigrationScreen);

/** Shows itself only when older builds have left something to bring up to date. */
export function DbMigrationGate() {
  const [isNeeded, setIsNeeded] = useState(false);
  useEffect(() => {
    // Where the question fails, the next start asks again.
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
