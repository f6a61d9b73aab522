// A member who changes the community cites the grant that allows it, in the version that the member knows. Readers who
// know a newer version judge by that one.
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

/** Reads the first citation; `undefined` if it is malformed. */
export function parseAuthorityTag(tags: readonly (readonly string[])[]): EditionAuthority | undefined {
  const [, entity, version = '', hash] = tags.find((tag) => tag[0] === 'vac' && tag.length >= 4) ?? [];
  const [entityHex, hashHex] = [entity?.toLowerCase(), hash?.toLowerCase()];
  if (!isHex64(entityHex) || !isHex64(hashHex) || !/^(?:0|[1-9]\d*)$/.test(version)) return undefined;
  return { entityId: hexToBytes(entityHex), version: BigInt(version), editionHash: hexToBytes(hashHex) };
}

/** Cites the current version of the author's grant. The owner has no grant and needs none. */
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
 * Whether the author may rely on this citation: it must name the author's own grant, in a version that is known to
 * exist. The owner needs no citation.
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
