// Ids that every member can compute: those of control entities, and the scopes under which keys are handed out.
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import {
  combineIds,
  type EpochInput,
  epochBytes,
  hkdf32,
  keyInfo,
  parseHex32,
  require32,
  type StreamKeyLabel,
  ZERO_ID,
} from './key-info.ts';
import type { PermissionOverwrite } from '../types.ts';

const idOf = (label: StreamKeyLabel, communityId: Uint8Array, id: Uint8Array): Uint8Array =>
  hkdf32(communityId, keyInfo(label, id));

export function communityIdOf(ownerXonly: Uint8Array, ownerSalt: Uint8Array): Uint8Array {
  require32({ ownerXonly, ownerSalt });
  return sha256(concatBytes(utf8ToBytes('tavrine/community'), ownerXonly, ownerSalt));
}

/** Whether the id belongs to this owner. Also false for invalid hex. */
export function verifyCommunityId(idHex: string, ownerHex: string, saltHex: string): boolean {
  try {
    return bytesToHex(communityIdOf(parseHex32(ownerHex), parseHex32(saltHex))) === idHex.toLowerCase();
  } catch {
    return false; // untrusted input: if it isn't hex, it isn't this community
  }
}

/** Identifies the key that a rotation replaces, without revealing it. */
export function epochKeyCommitment(epoch: EpochInput, prevKey: Uint8Array): Uint8Array {
  require32({ prevKey });
  return sha256(concatBytes(utf8ToBytes('tavrine/epoch-key-commitment'), epochBytes(epoch), prevKey));
}

export function grantEntityId(communityId: Uint8Array, memberXonly: Uint8Array): Uint8Array {
  require32({ communityId, memberXonly });
  return idOf('tavrine/grant', communityId, memberXonly);
}

export function banListEntityId(communityId: Uint8Array): Uint8Array {
  require32({ communityId });
  return idOf('tavrine/banlist', communityId, ZERO_ID);
}

export function everyoneEntityId(communityId: Uint8Array): Uint8Array {
  require32({ communityId });
  return idOf('tavrine/everyone', communityId, ZERO_ID);
}

/** Part of editions that only count in this community. */
export function editionBindingKey(communityId: Uint8Array): Uint8Array {
  require32({ communityId });
  return idOf('tavrine/edition-binding', communityId, ZERO_ID);
}

export function pinsEntityId(communityId: Uint8Array, channelId: Uint8Array): Uint8Array {
  require32({ communityId, channelId });
  return idOf('tavrine/pins', communityId, channelId);
}

export function inviteLinksEntityId(communityId: Uint8Array, creatorXonly: Uint8Array): Uint8Array {
  require32({ communityId, creatorXonly });
  return idOf('tavrine/invite-links', communityId, creatorXonly);
}

export function signalEntityId(communityId: Uint8Array, name: string): Uint8Array {
  require32({ communityId });
  return idOf('tavrine/signal', communityId, sha256(utf8ToBytes(name)));
}

export function tenureEntityId(communityId: Uint8Array, memberXonly: Uint8Array, sealerXonly: Uint8Array): Uint8Array {
  require32({ communityId, memberXonly, sealerXonly });
  return idOf('tavrine/tenure', communityId, combineIds(memberXonly, sealerXonly));
}

/** `targetBytes` comes from `overwriteTargetBytes`. */
function aclEntityId(communityId: Uint8Array, scope: Uint8Array, targetBytes: Uint8Array): Uint8Array {
  require32({ communityId, scope, targetBytes });
  return idOf('tavrine/acl', communityId, combineIds(scope, targetBytes));
}

export function syncEntityId(communityId: Uint8Array, channelId: Uint8Array): Uint8Array {
  require32({ communityId, channelId });
  return idOf('tavrine/sync', communityId, channelId);
}

export function writersEntityId(communityId: Uint8Array, channelId: Uint8Array): Uint8Array {
  require32({ communityId, channelId });
  return idOf('tavrine/writers', communityId, channelId);
}

/** Encodes the target of a permission overwrite. "everyone" needs no id and ignores one that is passed. */
export function overwriteTargetBytes(
  communityId: Uint8Array,
  targetKind: 'everyone' | 'role' | 'member',
  id?: Uint8Array,
): Uint8Array {
  const target = targetKind === 'everyone' ? everyoneEntityId(communityId) : id;
  if (!target) throw new Error(`overwrite target ${targetKind} needs an id`);
  require32({ target });
  return combineIds(targetKind, target);
}

/** There is one overwrite per scope and target: all its editions share this entity. */
export function overwriteEntityId(
  communityId: Uint8Array,
  { scope, target }: Pick<PermissionOverwrite, 'scope' | 'target'>,
): Uint8Array {
  const targetId = target.kind === 'everyone' ? undefined : parseHex32(target.id);
  return aclEntityId(communityId, parseHex32(scope), overwriteTargetBytes(communityId, target.kind, targetId));
}

function scopeOf(name: 'writer' | 'certifier' | 'history', channelId: Uint8Array): Uint8Array {
  require32({ channelId });
  return combineIds(`tavrine/${name}-scope`, channelId);
}

/** The scopes under which a channel's writer keys, certifier keys and past epochs are handed out. */
export const writerScopeId = (channelId: Uint8Array): Uint8Array => scopeOf('writer', channelId);
export const certifierScopeId = (channelId: Uint8Array): Uint8Array => scopeOf('certifier', channelId);
export const historyScopeId = (channelId: Uint8Array): Uint8Array => scopeOf('history', channelId);
