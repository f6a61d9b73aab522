// Sizes of images and cards that this device has shown, so that the right space is reserved after a restart. Stored by a
// hash, so that they don't reveal which links the user has seen.
import { BoundedMap } from '../bounded-map.ts';
import { registerExitReset } from '../exit-resets.ts';
import { fnv1a32 } from '../fnv1a.ts';
import { readLocalObject, writeLocal } from '../local-storage.ts';
import { SHOWN_SIZES_KEY } from '../names/storage-keys.ts';

const MAX_SIZES = 1_000;

let sizes: BoundedMap<string, string> | undefined;

/** The size stored under this name, such as "800x600". */
export const shownSize = (name: string): string | undefined => storedSizes().get(hashOf(name));

export function rememberShownSize(name: string, size: string): void {
  if (shownSize(name) === size) return;
  // Renewed entries come last, so that the sizes of old messages are evicted first.
  storedSizes().renew(hashOf(name), size);
  void writeLocal(SHOWN_SIZES_KEY, JSON.stringify(Object.fromEntries(storedSizes())));
}

const hashOf = (name: string): string => `#${fnv1a32(name).toString(36)}`;

function storedSizes(): BoundedMap<string, string> {
  if (sizes) return sizes;
  sizes = new BoundedMap(MAX_SIZES);
  for (const [hash, size] of Object.entries(readLocalObject(SHOWN_SIZES_KEY) ?? {})) {
    if (typeof size === 'string') sizes.set(hash, size);
  }
  registerExitReset('shown sizes', () => {
    sizes = undefined;
    void writeLocal(SHOWN_SIZES_KEY, null);
  });
  return sizes;
}
