import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { PUSH_INTENT_KEY } from '#src/core/names/storage-keys.ts';

/** Whether the user wants push on this device: true unless they have disabled it. */
export const readPushIntent = (): boolean => (readLocal(PUSH_INTENT_KEY) ?? 'true') === 'true';
export const writePushIntent = (isOn: boolean): void => void writeLocal(PUSH_INTENT_KEY, String(isOn));
