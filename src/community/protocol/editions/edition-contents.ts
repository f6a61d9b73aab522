// Parsed contents of editions, cached for as long as the edition is in memory. `undefined` for invalid contents.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { parsePubkey } from '#src/core/contracts/ids.ts';
import { isShallow } from '../json/is-shallow.ts';
import { EDITION } from '../kinds.ts';
import { parseGrant } from '../roster/grant-content.ts';
import { parseChannelSync, parseOverwrite } from '../roster/overwrite-content.ts';
import { parseEveryone, parseRoleV1, parseRoleV2 } from '../roster/role-content.ts';
import { parseTenure } from '../roster/tenure-content.ts';
import type { Hex64 } from '../types.ts';
import { parseWriterLog } from '../writers/writer-log-content.ts';
import { parseCategory } from './category-content.ts';
import { parseChannelMetadata } from './parse-channel-metadata.ts';
import { parseCommunityMetadata } from './community-metadata.ts';
import { type EditionLink } from './edition-link.ts';
import { perEdition } from './per-object.ts';
import type { EntityIds } from './entity-ids-of.ts';

/**
 * Rejects deeply nested contents where unknown fields are kept: one that can't be serialised would keep the whole state
 * from being stored.
 */
const ifShallow = <Content>(content: Content): Content | undefined => (isShallow(content) ? content : undefined);

export const readCommunityMetadata = perEdition(({ content }) => ifShallow(parseCommunityMetadata(content)));
export const readChannel = perEdition(({ content }) => ifShallow(parseChannelMetadata(content)));
export const readCategory = perEdition(({ content }) => ifShallow(parseCategory(content)));
export const readLegacyRole = perEdition(({ content }) => parseRoleV1(content));
export const readRole = perEdition(({ content }) => parseRoleV2(content));
export const readEveryone = perEdition(({ content }) => parseEveryone(content));
export const readOverwrite = perEdition(({ content }) => parseOverwrite(content));
export const readChannelSync = perEdition(({ content }) => parseChannelSync(content));

export const readLegacyGrant = perEdition(({ content }) => parseGrant(content));
/** Communities with ranked roles ignore the case of role ids. */
export const readGrant = perEdition((edition) => {
  const grant = readLegacyGrant(edition);
  return grant && { ...grant, roleIds: grant.roleIds.map((roleId) => roleId.toLowerCase()) };
});

export const readTenure = perEdition(({ content }) => {
  const tenure = parseTenure(content);
  const member = parsePubkey(tenure?.member);
  return tenure && member && { ...tenure, member };
});

const keysOnCurve = new BoundedMap<string, boolean>(4_096);

export const readWriterLog = perEdition(({ content }) => parseWriterLog(content, keysOnCurve));

/**
 * The entity to which an edition belongs according to its content, since anyone can put any id into the tags.
 * `undefined` for kinds whose content doesn't say it.
 */
export function ownEntityOf({ author, edition }: EditionLink, ids: EntityIds): Hex64 | undefined {
  switch (edition.vsk) {
    case EDITION.legacyRole:
      return readLegacyRole(edition)?.roleId;
    case EDITION.role: {
      const role = readRole(edition);
      if (role) return role.kind === 'live' ? role.role.roleId : role.roleId;
      return readEveryone(edition) && ids.everyone;
    }
    case EDITION.grant: {
      const grant = readGrant(edition);
      return grant && ids.grant(grant.member);
    }
    case EDITION.tenure: {
      const tenure = readTenure(edition);
      return tenure && ids.tenure(tenure.member, author);
    }
    case EDITION.overwrite: {
      const overwrite = readOverwrite(edition);
      return overwrite && ids.overwrite(overwrite);
    }
    case EDITION.channelSync: {
      const sync = readChannelSync(edition);
      return sync && ids.sync(sync.channel);
    }
    case EDITION.writerLog: {
      const log = readWriterLog(edition);
      return log && ids.writers(log.channel);
    }
    case EDITION.inviteLinks:
      return ids.inviteLinks(author);
    default:
      return undefined;
  }
}
