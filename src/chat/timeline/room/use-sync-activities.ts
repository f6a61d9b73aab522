import { useSyncExternalStore } from 'react';
import { listSyncActivities, subscribeSyncActivities, type SyncActivity } from '#src/core/sync/sync-activity.ts';

/** The current background loading activities, oldest first. */
export const useSyncActivities = (): readonly SyncActivity[] =>
  useSyncExternalStore(subscribeSyncActivities, listSyncActivities);

/** Whether any of them belongs to this room. */
export const useScopeSyncing = (scope: string | undefined): boolean =>
  useSyncExternalStore(
    subscribeSyncActivities,
    () => scope !== undefined && listSyncActivities().some((activity) => activity.scope === scope),
  );
