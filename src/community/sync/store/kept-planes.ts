// Caches stored entries. A guestbook has thousands, and reading all of them for each new one would be very slow.
import type { CommunityId, EventId } from '#src/core/contracts/ids.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';

interface KeptPlane {
  rumors: readonly PlainRumor[];
  readonly ids: Set<EventId>;
  /** Entries stored by this tab since then. */
  added: PlainRumor[];
}

const kept = new Map<CommunityId, Map<string, KeptPlane>>();

/** Call this after storing rumors. */
export function noteStoredRumors(communityIdHex: CommunityId, plane: string, rumors: readonly PlainRumor[]): void {
  const known = kept.get(communityIdHex)?.get(plane);
  for (const rumor of known ? rumors : []) {
    if (known!.ids.has(rumor.rumorId)) continue;
    known!.ids.add(rumor.rumorId);
    known!.added.push(rumor);
  }
}

export const forgetKeptPlanes = (communityIdHex: CommunityId): void => void kept.delete(communityIdHex);
export const resetKeptPlanes = (): void => kept.clear();

/**
 * Returns the same array while its content is unchanged. If the store has more entries than expected, another tab has
 * added some.
 */
export async function readKeptPlane(
  communityIdHex: CommunityId,
  plane: string,
  count: () => Promise<number>,
  readAll: () => Promise<PlainRumor[]>,
): Promise<readonly PlainRumor[]> {
  const known = kept.get(communityIdHex)?.get(plane);
  if (known && (await count()) === known.ids.size) {
    if (known.added.length > 0) known.rumors = [...known.added.splice(0), ...known.rumors];
    return known.rumors;
  }
  const rumors = await readAll();
  const ofCommunity = kept.get(communityIdHex) ?? new Map<string, KeptPlane>();
  kept.set(communityIdHex, ofCommunity);
  ofCommunity.set(plane, { rumors, ids: new Set(rumors.map(({ rumorId }) => rumorId)), added: [] });
  return rumors;
}
