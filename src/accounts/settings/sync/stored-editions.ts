// Where a device keeps which editions of a document it has taken in (edition-log.ts).
import { readLocalObject, writeLocal } from '#src/core/local-storage.ts';
import type { SettingsValues } from './merge-settings.ts';

export interface Edition {
  /** Empty for the settings from before the first edition. */
  readonly id: string;
  readonly createdAt: number;
  readonly values: SettingsValues;
  /** Which of them its document holds, when not all: the others are as they were before it. */
  readonly own?: readonly string[];
}

export interface EditionLog {
  /** Never empty; the newest first. */
  readonly editions: readonly [Edition, ...Edition[]];
  /** Of editions that are a part of these, the beginnings of their ids. */
  readonly ancestors: readonly string[];
}

export const startEditionLog = (values: SettingsValues): EditionLog => ({
  editions: [{ id: '', createdAt: 0, values }],
  ancestors: [],
});

/** Without one, it begins with these settings: what is changed from then on counts as changed on this device. */
export function openEditionLog(storageKey: string, values: SettingsValues): EditionLog {
  const stored = readLocalObject(storageKey);
  if (isEditionLog(stored)) return stored;
  const log = startEditionLog(values);
  storeEditionLog(storageKey, log);
  return log;
}

export const storeEditionLog = (storageKey: string, log: EditionLog): void =>
  void writeLocal(storageKey, JSON.stringify(log));

const isEditionLog = (value: unknown): value is EditionLog => {
  const { editions, ancestors } = (value ?? {}) as Partial<EditionLog>;
  return Array.isArray(editions) && editions.length > 0 && Array.isArray(ancestors);
};
