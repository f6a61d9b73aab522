import { bytesToHex } from '@noble/hashes/utils.js';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { communityIdOf } from '#src/community/protocol/keys/entity-ids.ts';
import { parseHex32, randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveControlSignerKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { communityRelays } from '../list/join-material.ts';

/** Generates the keys of a new community and the id of its first channel. Publishes nothing. */
export function freshCommunity(
  name: string,
  ownerPubkey: Pubkey,
  relays: readonly string[],
): { readonly community: Community; readonly generalChannelId: Uint8Array } {
  const secrets = { ownerSalt: randomKey32(), root: randomKey32(), controlRoot: randomKey32() };
  return { community: buildCommunity(secrets, name, ownerPubkey, relays), generalChannelId: randomKey32() };
}

/** A community in its first epoch. */
export function buildCommunity(
  secrets: Required<Pick<Community, 'ownerSalt' | 'root' | 'controlRoot'>>,
  name: string,
  ownerPubkey: Pubkey,
  relays: readonly string[],
): Community {
  const { controlRoot, ownerSalt, root } = secrets;
  const owner = ownerPubkey.toLowerCase() as Pubkey;
  const id = communityIdOf(parseHex32(owner), ownerSalt);
  const controlPk = deriveControlSignerKey(controlRoot, id, 0).pk;
  return {
    id,
    idHex: bytesToHex(id) as CommunityId,
    owner,
    ownerSalt,
    root,
    rootEpoch: 0n,
    controlPk,
    controlRoot,
    heldRoots: [{ epoch: 0n, key: root, controlPk }],
    privateChannels: [],
    relays: communityRelays(relays),
    name,
  };
}
