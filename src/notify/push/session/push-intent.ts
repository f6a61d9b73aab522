import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { PUSH_INTENT_KEY } from '#src/core/names/storage-keys.ts';

/** Whether this device wants to be woken; so it does until somebody says otherwise. */
export const readPushIntent = (): boolean => (readLocal(PUSH_INTENT_KEY) ?? 'true') === 'true';
export const writePushIntent = (isOn: boolean): void => void writeLocal(PUSH_INTENT_KEY, String(isOn));
