// If a registration has no room for all addresses, those in it are kept for a day, because each change is a new
// registration.
import { deviceMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { readLocalObject, writeLocal } from '#src/core/local-storage.ts';
import { PUSH_CHOICE_KEY } from '#src/core/names/storage-keys.ts';
import { isTextList } from '#src/core/shapes.ts';

interface PushChoice {
  readonly addresses: readonly string[];
  /** When it was made, on the device clock. */
  readonly atMs: number;
}

const KEPT_MS = 86_400_000;

/** Undefined if there is none, or if it is due to be made again. */
export function readPushChoice(pubkey: Pubkey): PushChoice | undefined {
  const { addresses, atMs, pubkey: owner } = readLocalObject(PUSH_CHOICE_KEY) ?? {};
  if (owner !== pubkey || !isTextList(addresses) || typeof atMs !== 'number') return undefined;
  const ageMs = deviceMs() - atMs;
  return ageMs >= 0 && ageMs < KEPT_MS ? { addresses, atMs } : undefined;
}

export const writePushChoice = (pubkey: Pubkey, addresses: readonly string[], atMs = deviceMs()): void =>
  void writeLocal(PUSH_CHOICE_KEY, JSON.stringify({ pubkey, addresses, atMs }));
