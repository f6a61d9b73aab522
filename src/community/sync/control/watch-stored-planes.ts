import type { CommunityId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { PLANE_SCOPES } from '#src/core/names/wire-scopes.ts';
import { subscribeWireScopes } from '#src/core/store/wire-bus.ts';
import { bumpStoreRevision } from '../store/store-revision.ts';

const watched = new Set<CommunityId>();
let release: Release | undefined;

/** Reloads a community's stored entries in this tab whenever another tab has changed them. */
export function watchStoredPlanes(idHex: CommunityId): void {
  watched.add(idHex);
  if (release) return;
  registerExitReset('stored planes', unwatchStoredPlanes);
  release = subscribeWireScopes((scopes) => {
    for (const id of watched) {
      if (Object.values(PLANE_SCOPES).some((scopeOf) => scopes.has(scopeOf(id)))) bumpStoreRevision(id);
    }
  });
}

function unwatchStoredPlanes(): void {
  release?.();
  release = undefined;
  watched.clear();
}
