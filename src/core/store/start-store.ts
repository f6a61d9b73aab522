import type { Release } from '../contracts/release.ts';
import { registerExitReset } from '../exit-resets.ts';
import { clearFoldCache } from './fold-cache.ts';
import { resetKvPrefixMaps } from './kv-prefix-map.ts';
import { clearMemoryCaches } from './memory-caches.ts';

/** Makes sure that nothing of an account stays in memory when it logs out or is switched. */
export function startStore(): Release {
  const releases = [
    registerExitReset('memory caches', clearMemoryCaches),
    registerExitReset('fold cache', clearFoldCache),
    registerExitReset('key-value maps', resetKvPrefixMaps),
  ];
  return () => {
    for (const release of releases) release();
  };
}
