// A member who acts on the community cites the grant that allows it, as it stood for that member. Readers who know a
// newer grant decide by that one.
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import { grantEntityId } from './keys/entity-ids.ts';
import { parseHex32 } from './keys/key-info.ts';
import type { ControlState, EditionAuthority } from './types.ts';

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
  return { entityId: hexToBytes(entityHex), version: Number(version), editionHash: hexToBytes(hashHex) };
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
  if (!authority) return false;
  const grant = bytesToHex(authority.entityId);
  const head = heads.get(grant);
  if (!head || grant !== bytesToHex(grantEntityId(communityId, parseHex32(author)))) return false;
  if (head.version !== authority.version) return head.version > authority.version;
  return bytesToHex(head.hash) === bytesToHex(authority.editionHash);
}
