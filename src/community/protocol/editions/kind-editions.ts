// Builders for the editions that a community's settings write. They reject what other members' devices would ignore.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { banListEntityId, grantEntityId, inviteLinksEntityId, signalEntityId } from '../keys/entity-ids.ts';
import { parseHex32 } from '../keys/key-info.ts';
import { EDITION } from '../kinds.ts';
import { serializeGrant } from '../roster/grant-content.ts';
import { serializeRoleV1 } from '../roster/role-content.ts';
import type { ChannelMetadata, CommunityMetadata, Grant, Hex64, Role, StreamRumor } from '../types.ts';
import { buildControlEditionRumor, type EditionFields } from './build-control-edition.ts';
import { MAX_DESCRIPTION_BYTES, MAX_NAME_BYTES } from './community-metadata.ts';
import { isAtMostBytes } from '../roster/content-values.ts';

export const MAX_BANNED = 500;

const TEXTS = messageDescriptorMap({
  banListFull: {
    id: 'tavrineControl.banlistFull',
    defaultMessage: 'The ban list holds at most {max} members. Unban someone first.',
  },
  longName: { id: 'rankedWrites.nameTooLong', defaultMessage: 'A name is at most 64 bytes.' },
  longDescription: {
    id: 'tavrineControl.descriptionTooLong',
    defaultMessage: 'This description is too long. Shorten it.',
  },
});

export function refuseLongName(name: string): void {
  if (!isAtMostBytes(name, MAX_NAME_BYTES)) throw new Error(translate(TEXTS.longName));
}

export function buildMetadataEdition(
  communityId: Uint8Array,
  metadata: CommunityMetadata,
  fields: EditionFields,
): StreamRumor {
  refuseLongName(metadata.name);
  if (!isAtMostBytes(metadata.description ?? '', MAX_DESCRIPTION_BYTES)) {
    throw new Error(translate(TEXTS.longDescription));
  }
  const content = JSON.stringify(metadata);
  return buildControlEditionRumor({ ...fields, vsk: EDITION.metadata, entityId: communityId, content });
}

export function buildRoleV1Edition(role: Role, fields: EditionFields): StreamRumor {
  refuseLongName(role.name);
  if (!Number.isInteger(role.position) || role.position < 1) {
    throw new Error("role position must be an integer of 1 or greater (position 0 is the owner's)");
  }
  const entityId = parseHex32(role.roleId);
  return buildControlEditionRumor({ ...fields, vsk: EDITION.legacyRole, entityId, content: serializeRoleV1(role) });
}

export function buildChannelEdition(
  channelId: Uint8Array,
  metadata: ChannelMetadata,
  fields: EditionFields,
): StreamRumor {
  refuseLongName(metadata.name);
  return buildChannelEditionRaw(channelId, JSON.stringify(metadata), fields);
}

/** For a private channel, whose content is encrypted. */
export const buildChannelEditionRaw = (channelId: Uint8Array, content: string, fields: EditionFields): StreamRumor =>
  buildControlEditionRumor({ ...fields, vsk: EDITION.channel, entityId: channelId, content });

export function buildGrantEdition(communityId: Uint8Array, grant: Grant, fields: EditionFields): StreamRumor {
  const entityId = grantEntityId(communityId, parseHex32(grant.member));
  return buildControlEditionRumor({ ...fields, vsk: EDITION.grant, entityId, content: serializeGrant(grant) });
}

export function buildBanListEdition(
  communityId: Uint8Array,
  pubkeys: readonly Pubkey[],
  fields: EditionFields,
): StreamRumor {
  if (pubkeys.length > MAX_BANNED) throw new Error(translate(TEXTS.banListFull, { max: MAX_BANNED }));
  const entityId = banListEntityId(communityId);
  return buildControlEditionRumor({ ...fields, vsk: EDITION.banList, entityId, content: JSON.stringify(pubkeys) });
}

/** `linkIds`: all live invite links of this creator. */
export function buildInviteLinksEdition(
  communityId: Uint8Array,
  creator: Pubkey,
  linkIds: readonly Hex64[],
  fields: EditionFields,
): StreamRumor {
  const entityId = inviteLinksEntityId(communityId, parseHex32(creator));
  return buildControlEditionRumor({ ...fields, vsk: EDITION.inviteLinks, entityId, content: JSON.stringify(linkIds) });
}

export function buildSignalEdition(
  communityId: Uint8Array,
  name: string,
  value: unknown,
  fields: EditionFields,
): StreamRumor {
  const entityId = signalEntityId(communityId, name);
  return buildControlEditionRumor({ ...fields, vsk: EDITION.signal, entityId, content: JSON.stringify(value) });
}
