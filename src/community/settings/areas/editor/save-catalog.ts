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

/** Maximum number of attempts, because others may keep saving at the same time. */
const MOST_ROUNDS = 4;

export interface CatalogChange {
  /** The catalog when the user started editing. */
  readonly was: CatalogContent;
  readonly own: CatalogContent;
  /** Whether the published catalog couldn't be read. If it still can't be, this one replaces it. */
  readonly replacesUnreadable?: boolean;
  readonly load: (source: AreasSource) => Promise<AreasCatalog>;
  /** Encrypts and uploads the catalog to media servers. */
  readonly keep: (json: string) => Promise<EncryptedImageRef>;
}

/** Publishes the user's changes, merged with those of others. */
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
    // Another member may have saved concurrently. Only one of the two editions counts.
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

/** Merges catalogs that were saved concurrently with the latest one and lost. */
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
    // A missing file has nothing to contribute.
  }
  return joined;
}
