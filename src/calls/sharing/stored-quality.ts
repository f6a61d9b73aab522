// The quality chosen for shared screens, stored on this device.
import { readLocalObject, writeLocal } from '#src/core/local-storage.ts';
import { SCREEN_SHARE_QUALITY_KEY } from '#src/core/names/storage-keys.ts';
import { sanitizeScreenShareQuality, type ScreenShareQuality } from './quality.ts';

export const loadScreenShareQuality = (): ScreenShareQuality =>
  sanitizeScreenShareQuality(readLocalObject(SCREEN_SHARE_QUALITY_KEY));

export function saveScreenShareQuality(value: ScreenShareQuality): ScreenShareQuality {
  const quality = sanitizeScreenShareQuality(value);
  writeLocal(SCREEN_SHARE_QUALITY_KEY, JSON.stringify(quality));
  return quality;
}
