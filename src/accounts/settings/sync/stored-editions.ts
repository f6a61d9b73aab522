// Stores which editions of a document this device has merged (see edition-log.ts).
import { readLocalObject, writeLocal } from '#src/core/local-storage.ts';
import type { SettingsValues } from './merge-settings.ts';

export interface Edition {
  /** Empty for the settings from before the first edition. */
  readonly id: string;
  readonly createdAt: number;
  readonly values: SettingsValues;
  /** Which of the values are in the document, if not all: the others are unchanged from before. */
  readonly own?: readonly string[];
}

interface LocalChange {
  readonly value?: unknown;
  /** In relay time. */
  readonly atSecs: number;
}

export interface EditionLog {
  /** Never empty; newest first. */
  readonly editions: readonly [Edition, ...Edition[]];
  /** The beginnings of the ids of editions that these ones include. */
  readonly ancestors: readonly string[];
  /** What was changed on this device since the newest edition, as returned by `changedValues`. */
  readonly changes?: Readonly<Record<string, LocalChange>>;
}

export const startEditionLog = (values: SettingsValues): EditionLog => ({
  editions: [{ id: '', createdAt: 0, values }],
  ancestors: [],
});

/**
 * Reads the log. If there is none, it starts with these settings: everything changed from then on counts as changed on
 * this device.
 */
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
