import { getActivePubkey } from '#src/core/config/active-account.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { readLocal, watchOtherTabsLocal } from '#src/core/local-storage.ts';
import { LOGIN_KEY } from '#src/core/names/storage-keys.ts';
import { hasSecureStorage } from '#src/core/native/secure-storage.ts';
import { isDatabaseLost, onDatabaseCreated } from '#src/core/store/new-database.ts';
import { beginWipe } from './owed-wipe.ts';

/**
 * When users clear the site's data, browsers may delete local storage later than the databases. By then this page may
 * have restored something, which the next page removes. If only local storage is lost, the databases stay.
 */
export function wipeAfterClearing(): Release {
  let isLost = isDatabaseLost(); // Already while the page was loading.
  const check = () => {
    // Phones keep the logins elsewhere, and may clear local storage when space is short. A logout leaves an empty list.
    const isCleared = getActivePubkey() !== null && readLocal(LOGIN_KEY) === null && !hasSecureStorage();
    if (isLost && isCleared) beginWipe();
  };
  const releases = [
    watchOtherTabsLocal(LOGIN_KEY, check),
    onDatabaseCreated(() => {
      isLost = true;
      check();
    }),
  ];
  check();
  return () => releases.forEach((release) => release());
}
