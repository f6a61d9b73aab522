// A member who acts on the community cites the grant that allows it, as it stood for that member. Readers who know a
// newer grant decide by that one.
import { equalBytes } from '@noble/curves/utils.js';
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import { entityIdsOf } from './editions/entity-ids-of.ts';
import type { ControlState, EditionAuthority, EditionFloor } from './types.ts';

export const authorityTag = ({ entityId, version, editionHash }: EditionAuthority): string[] => [
  'vac',
  bytesToHex(entityId),
  String(version),
  bytesToHex(editionHash),
];

/** What the first citation says; a malformed one counts as none. */
export function parseAuthorityTag(tags: readonly (readonly string[])[]): EditionAuthority | undefined {
  const [, entity, version = '', hash] = tags.find((tag) => tag[0] === 'vac' && tag.length >= 4) ?? [];
  const [entityHex, hashHex] = [entity?.toLowerCase(), hash?.toLowerCase()];
  if (!isHex64(entityHex) || !isHex64(hashHex) || !/^(?:0|[1-9]\d*)$/.test(version)) return undefined;
  return { entityId: hexToBytes(entityHex), version: BigInt(version), editionHash: hexToBytes(hashHex) };
}

/** The author's grant as it stands, to be cited. The owner has none and needs none. */
export function grantCitation(
  { heads, ownerHex }: Pick<ControlState, 'heads' | 'ownerHex'>,
  communityId: Uint8Array,
  author: Pubkey,
): EditionAuthority | undefined {
  if (author === ownerHex) return undefined;
  const grant = entityIdsOf(communityId).grant(author);
  const head = heads.get(grant);
  return head && { entityId: hexToBytes(grant), version: head.version, editionHash: head.hash };
}

/**
 * Whether the author may rely on this citation: it names the author's own grant, and not a version that nobody has
 * seen. The owner needs none.
 */
export function citesCurrentGrant(
  { heads, ownerHex }: Pick<ControlState, 'heads' | 'ownerHex'>,
  communityId: Uint8Array,
  author: Pubkey,
  authority: EditionAuthority | undefined,
): boolean {
  if (author === ownerHex) return true;
  const grant = entityIdsOf(communityId).grant(author);
  return (
    authority !== undefined && bytesToHex(authority.entityId) === grant && isKnownVersion(authority, heads.get(grant))
  );
}

/** Whether the cited version is the head of its grant, or one before that. */
export function isKnownVersion(
  { editionHash, version }: EditionAuthority,
  head: Pick<EditionFloor, 'version' | 'hash'> | undefined,
): boolean {
  if (!head || head.version !== version) return head !== undefined && head.version > version;
  return equalBytes(head.hash, editionHash);
}
