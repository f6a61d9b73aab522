import { readLocal, writeLocal } from '../local-storage.ts';
import { PREFERRED_VOICE_SERVER_KEY } from '../names/storage-keys.ts';

/** The voice server as typed by the user; empty when none was chosen. */
export const getPreferredVoiceServer = (): string => readLocal(PREFERRED_VOICE_SERVER_KEY)?.trim() ?? '';

export function setPreferredVoiceServer(text: string): void {
  writeLocal(PREFERRED_VOICE_SERVER_KEY, text.trim().replace(/\/+$/, '') || null);
}
