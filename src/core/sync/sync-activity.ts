// What is being read in the background, for the indicator that shows it.
import type { Release } from '../contracts/release.ts';
import { Listeners } from '../listeners.ts';

export interface SyncActivity {
  readonly id: number;
  readonly label: string;
  /** The room that it belongs to. */
  readonly scope?: string;
  readonly detail?: string;
}

export interface RunningSyncActivity {
  update(fields: Partial<Pick<SyncActivity, 'label' | 'detail'>>): void;
  end(): void;
}

let activities: readonly SyncActivity[] = [];
let lastId = 0;
const changes = new Listeners();

export function beginSyncActivity(label: string, { scope }: { readonly scope?: string } = {}): RunningSyncActivity {
  const id = ++lastId;
  set([...activities, { id, label, ...(scope && { scope }) }]);
  return {
    update: (fields) => set(activities.map((activity) => (activity.id === id ? { ...activity, ...fields } : activity))),
    end: () => {
      if (activities.some((activity) => activity.id === id)) set(activities.filter((activity) => activity.id !== id));
    },
  };
}

/** Oldest first. A new array after each change. */
export const listSyncActivities = (): readonly SyncActivity[] => activities;

export const subscribeSyncActivities = (listener: () => void): Release => changes.subscribe(listener);

function set(next: readonly SyncActivity[]): void {
  activities = next;
  changes.notify();
}
