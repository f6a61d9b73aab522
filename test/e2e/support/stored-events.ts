/*
 * Reads all events of one device database directly from IndexedDB in the page, so that a test sees
 * what is stored, whatever the interface shows.
 */
import type { Page } from 'playwright-core';
import { inject } from 'vitest';
import type { Rumor } from '#src/core/contracts/events.ts';
import { tenantDatabaseName } from '#src/core/names/databases.ts';

/** The community's events in the device database, or those of another part of it, unordered. */
export const storedEvents = (page: Page, tenant = `t2:${inject('network').communityId}`): Promise<Rumor[]> =>
  page.evaluate(
    (name) =>
      new Promise((resolve, reject) => {
        // This function runs in the page, which can't see the test's variables, so the name is
        // passed in.
        const opening = indexedDB.open(name);
        opening.onerror = () => reject(opening.error);
        opening.onsuccess = () => {
          const reading = opening.result.transaction('events').objectStore('events').getAll();
          reading.onsuccess = () => {
            // An open connection could block a later upgrade or deletion.
            opening.result.close();
            resolve(reading.result as Rumor[]);
          };
        };
      }),
    tenantDatabaseName(tenant),
  );
