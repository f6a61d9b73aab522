// An owner can dissolve a community permanently. The marker for that is published at an address that everyone who has
// ever known the community can derive.
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { dissolvedAtName } from '#src/core/names/kv-prefixes.ts';
import { readFoldedCached, writeFolded } from '#src/core/store/fold-cache.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { CONTROL_EDITION_KIND, EDITION, PLAIN_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import type { Community, PlainRumor } from '#src/community/protocol/types.ts';
import { loadPlaneRumors } from '../store/plane-rumors.ts';

/** In milliseconds. `null` if the device has no record of it. */
const known = new Map<CommunityId, number | null>();

/** When the community was dissolved, in milliseconds, as far as this device knows. */
export async function readDissolvedAt(idHex: CommunityId): Promise<number | undefined> {
  if (!known.has(idHex)) {
    const stored = await readFoldedCached<unknown>(dissolvedAtName(idHex));
    if (!known.has(idHex)) remember(idHex, typeof stored === 'number' ? stored : null);
  }
  return known.get(idHex) ?? undefined;
}

/** Like `readDissolvedAt`, but only checks memory. */
export const knownDissolvedAt = (idHex: CommunityId): number | undefined => known.get(idHex) ?? undefined;

export async function writeDissolvedAt(idHex: CommunityId, ms: number): Promise<void> {
  if (known.get(idHex) === ms) return;
  remember(idHex, ms);
  await writeFolded(dissolvedAtName(idHex), ms);
}

export const isDissolveMarker = (
  { author, kind, sealKind = PLAIN_SEAL_KIND, tags }: PlainRumor,
  owner: Pubkey,
  communityId: CommunityId,
): boolean =>
  author === owner &&
  sealKind === PLAIN_SEAL_KIND &&
  kind === CONTROL_EDITION_KIND &&
  tagValue(tags, 'vsk') === EDITION.dissolved &&
  tagValue(tags, 'eid') === communityId;

/** The marker among the stored control entries. */
export async function storedDissolveMarker({
  idHex,
  owner,
}: Pick<Community, 'idHex' | 'owner'>): Promise<PlainRumor | undefined> {
  const stored = await loadPlaneRumors(idHex, 'control').catch(() => []);
  return stored.find((rumor) => isDissolveMarker(rumor, owner, idHex));
}

function remember(idHex: CommunityId, ms: number | null): void {
  registerExitReset('dissolved communities', () => known.clear());
  known.set(idHex, ms);
}
