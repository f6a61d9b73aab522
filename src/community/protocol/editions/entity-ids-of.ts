// Caches derived ids: a fold needs the same ones thousands of times, and each costs two HMACs.
import { bytesToHex } from '@noble/hashes/utils.js';
import { BoundedMap } from '#src/core/bounded-map.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import {
  banListEntityId,
  editionBindingKey,
  everyoneEntityId,
  grantEntityId,
  inviteLinksEntityId,
  pinsEntityId,
  signalEntityId,
  syncEntityId,
  tenureEntityId,
  writersEntityId,
} from '../keys/entity-ids.ts';
import { parseHex32 } from '../keys/key-info.ts';
import { overwriteEntityId } from '../keys/entity-ids.ts';
import type { Hex64, PermissionOverwrite } from '../types.ts';

/** The ids of a community's control entities, as hex. */
export class EntityIds {
  readonly community: Hex64;
  readonly binding: Uint8Array;
  readonly everyone: Hex64;
  readonly banList: Hex64;
  readonly pause: Hex64;
  readonly grant: (member: Pubkey) => Hex64;
  readonly inviteLinks: (creator: Pubkey) => Hex64;
  readonly pins: (channel: Hex64) => Hex64;
  readonly sync: (channel: Hex64) => Hex64;
  readonly writers: (channel: Hex64) => Hex64;
  private readonly tenures: (memberAndSealer: string) => Hex64;
  private readonly overwrites = new WeakMap<PermissionOverwrite, Hex64>();
  private readonly communityId: Uint8Array;

  constructor(communityId: Uint8Array) {
    const deriver = (derive: (communityId: Uint8Array, id: Uint8Array) => Uint8Array) =>
      once((id: Hex64) => bytesToHex(derive(communityId, parseHex32(id))));
    this.communityId = communityId;
    this.community = bytesToHex(communityId);
    this.binding = editionBindingKey(communityId);
    this.everyone = bytesToHex(everyoneEntityId(communityId));
    this.banList = bytesToHex(banListEntityId(communityId));
    this.pause = bytesToHex(signalEntityId(communityId, 'pause'));
    this.grant = deriver(grantEntityId);
    this.inviteLinks = deriver(inviteLinksEntityId);
    this.pins = deriver(pinsEntityId);
    this.sync = deriver(syncEntityId);
    this.writers = deriver(writersEntityId);
    this.tenures = once((both) =>
      bytesToHex(tenureEntityId(communityId, parseHex32(both.slice(0, 64)), parseHex32(both.slice(64)))),
    );
  }

  tenure(member: Pubkey, sealer: Pubkey): Hex64 {
    return this.tenures(member + sealer);
  }

  overwrite(overwrite: PermissionOverwrite): Hex64 {
    let entity = this.overwrites.get(overwrite);
    if (!entity) {
      entity = bytesToHex(overwriteEntityId(this.communityId, overwrite));
      this.overwrites.set(overwrite, entity);
    }
    return entity;
  }
}

function once(derive: (id: Hex64) => Hex64): (id: Hex64) => Hex64 {
  const derived = new Map<Hex64, Hex64>();
  return (id) => {
    let entity = derived.get(id);
    if (!entity) derived.set(id, (entity = derive(id)));
    return entity;
  };
}

const known = new BoundedMap<Hex64, EntityIds>(64);

export const entityIdsOf = (communityId: Uint8Array): EntityIds =>
  known.recall(bytesToHex(communityId), () => new EntityIds(communityId));

export const clearEntityIds = (): void => known.clear();
