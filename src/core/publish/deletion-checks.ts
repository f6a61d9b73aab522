// Tells whether the message in an owed event has been deleted. The features that store messages register how to find out.
import type { Release } from '../contracts/release.ts';
import { Listeners } from '../listeners.ts';
import type { OwedMessage } from './owed-events.ts';

type WasDeleted = (message: OwedMessage) => Promise<boolean>;

const checks = new Map<OwedMessage['feature'], WasDeleted>();
const additions = new Listeners();

export function registerDeletionCheck(feature: OwedMessage['feature'], check: WasDeleted): Release {
  checks.set(feature, check);
  additions.notify();
  return () => {
    if (checks.get(feature) === check) checks.delete(feature);
  };
}

/** Undefined at the start of a page. */
export const deletionCheckOf = ({ feature }: OwedMessage): WasDeleted | undefined => checks.get(feature);

export const onDeletionCheckAdded = (listener: () => void): Release => additions.subscribe(listener);
