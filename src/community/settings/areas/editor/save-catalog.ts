import { equalBytes } from '@noble/curves/utils.js';
import type { EncryptedImageRef } from '#src/core/contracts/media.ts';
import { translate } from '#src/i18n/translate.ts';
import { catchUp } from '#src/community/admin/catch-up.ts';
import { type CommunityAccess, newestControlState } from '#src/community/admin/community-access.ts';
import { updateCommunityMetadata } from '#src/community/admin/metadata/update-community-metadata.ts';
import { readCommunityMetadata } from '#src/community/protocol/editions/edition-contents.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import { hasCommunityPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import { loadControlEditions } from '#src/community/sync/control/load-control-editions.ts';
import { AREAS_MESSAGES } from '../areas-messages.ts';
import { AREAS_METADATA_KEY, type AreasSource, readAreasSource } from '../catalog/areas-source.ts';
import { joinCatalogs } from '../catalog/join-catalogs.ts';
import { EMPTY_AREAS_CATALOG, indexAreasCatalog } from '../catalog/parse-catalog.ts';
import { catalogFingerprint, serializeAreasCatalog } from '../catalog/serialize-catalog.ts';
import type { AreasCatalog, CatalogContent } from '../catalog/types.ts';

/** Others may save at the same time, again and again. */
const MOST_ROUNDS = 4;

export interface CatalogChange {
  /** What there was when the person began. */
  readonly was: CatalogContent;
  readonly own: CatalogContent;
  /** What is published could not be read then, and this takes its place unless it can be by now. */
  readonly replacesUnreadable?: boolean;
  readonly load: (source: AreasSource) => Promise<AreasCatalog>;
  /** Has media servers keep the text without being able to read it. */
  readonly keep: (json: string) => Promise<EncryptedImageRef>;
}

/** Publishes what the person has changed, on top of what others have. */
export async function saveCatalog(
  access: Pick<CommunityAccess, 'community' | 'pool' | 'user'>,
  { keep, load, own, replacesUnreadable = false, was }: CatalogChange,
): Promise<void> {
  const { community } = access;
  const read = async (source: AreasSource): Promise<CatalogContent> => {
    try {
      return await load(source);
    } catch {
      if (replacesUnreadable) return EMPTY_AREAS_CATALOG;
      throw new Error(translate(AREAS_MESSAGES.loadFailed));
    }
  };
  for (let round = 0; round < MOST_ROUNDS; round++) {
    // Somebody may have saved in the same moment, and of the two only one counts.
    if (round > 0) await catchUp(access, 0);
    const state = await newestControlState(community);
    const source = readAreasSource(state.metadata);
    const published = await read(source);
    const next = joinCatalogs(was, own, await withRivals(community, state, published, load));
    if (catalogFingerprint(next) === catalogFingerprint(published)) return;

    const json = serializeAreasCatalog(next);
    const isEmpty = indexAreasCatalog(next).areas.length === 0;
    const stored = isEmpty ? json : { v: 1, blob: await keep(JSON.stringify(json)) };
    await updateCommunityMetadata(access, (newest) =>
      isSameSource(readAreasSource(newest), source) ? { custom: { [AREAS_METADATA_KEY]: stored } } : undefined,
    );
  }
}

const isSameSource = (one: AreasSource, other: AreasSource): boolean => JSON.stringify(one) === JSON.stringify(other);

/** With what others have saved in the same moment as the last one, and lost. */
async function withRivals(
  { idHex, owner }: Community,
  { headEditions, roster }: ControlState,
  published: CatalogContent,
  load: CatalogChange['load'],
): Promise<CatalogContent> {
  const head = headEditions.get(idHex);
  if (!head) return published;
  const editions = (await loadControlEditions(idHex)).filter(
    ({ author, entityId, vsk }) =>
      vsk === EDITION.metadata &&
      equalBytes(entityId, head.entityId) &&
      hasCommunityPermission(roster, author, owner, PERMISSIONS.MANAGE_METADATA),
  );
  const before = editions.find(({ selfHash }) => head.prevHash && equalBytes(selfHash, head.prevHash));
  const rivals = editions.filter(
    ({ opened, version }) => version === head.version && opened.rumorId !== head.opened.rumorId,
  );
  if (rivals.length === 0 || (head.prevHash && !before)) return published;
  let joined = published;
  try {
    const former = await load(readAreasSource(before && readCommunityMetadata(before)));
    for (const rival of rivals) {
      joined = joinCatalogs(former, await load(readAreasSource(readCommunityMetadata(rival))), joined);
    }
  } catch {
    // A file that is gone has nothing to add.
  }
  return joined;
}
