// Height of the stage above the conversation, stored on this device.
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { CALL_STAGE_HEIGHT_KEY } from '#src/core/names/storage-keys.ts';

export const MIN_STAGE_HEIGHT = 220;
const DEFAULT_SHARE = 0.42;
const MAX_SHARE = 0.85;

export const maxDockedStageHeight = (): number => Math.max(MIN_STAGE_HEIGHT, Math.round(MAX_SHARE * innerHeight));

export const clampDockedStageHeight = (height: number): number =>
  Math.min(maxDockedStageHeight(), Math.max(MIN_STAGE_HEIGHT, height));

export function loadDockedStageHeight(): number {
  const stored = Number.parseFloat(readLocal(CALL_STAGE_HEIGHT_KEY) ?? '');
  return clampDockedStageHeight(Number.isFinite(stored) ? stored : Math.round(DEFAULT_SHARE * innerHeight));
}

export function saveDockedStageHeight(height: number): void {
  writeLocal(CALL_STAGE_HEIGHT_KEY, String(Math.round(height)));
}
