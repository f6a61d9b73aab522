import { bytesToHex } from '@noble/hashes/utils.js';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { authorityTag } from '../authority.ts';
import { buildStreamRumor, rumorWithId } from '../codec/build-stream-rumor.ts';
import { CONTROL_EDITION_KIND } from '../kinds.ts';
import type { EditionAuthority, EditionVersion, StreamRumor } from '../types.ts';

/** Fields that all kinds of editions have in common. */
export interface EditionFields {
  /** 1 for a new entity, otherwise the head's version plus 1. */
  readonly version: EditionVersion | number;
  /** The head's hash. */
  readonly prevHash?: Uint8Array;
  /** Cites the author's own grant. The owner cites none. */
  readonly authority?: EditionAuthority;
  /** Ties the edition to this community. Communities with ranked roles accept no others. */
  readonly binding?: Uint8Array;
  readonly actorPubkey: Pubkey;
  readonly createdAtSecs: number;
}

export interface EditionInput extends EditionFields {
  readonly vsk: string;
  readonly entityId: Uint8Array;
  readonly content: string;
}

const bindingTags = (binding: Uint8Array): string[][] => [
  ['eh', '2'],
  ['eb', bytesToHex(binding)],
];

export function buildControlEditionRumor(input: EditionInput): StreamRumor {
  const { actorPubkey, authority, binding, content, createdAtSecs, entityId, prevHash, version, vsk } = input;
  const tags = [
    ['vsk', vsk],
    ['eid', bytesToHex(entityId)],
    ['ev', String(version)],
    ...(prevHash ? [['ep', bytesToHex(prevHash)]] : []),
    ...(authority ? [authorityTag(authority)] : []),
    ...(binding ? bindingTags(binding) : []),
  ];
  return buildStreamRumor({ kind: CONTROL_EDITION_KIND, content, tags, pubkey: actorPubkey, createdAtSecs });
}

/** Ties an edition to a community. Returns it unchanged if it already is tied to one. */
export function addEditionBinding(rumor: StreamRumor, binding: Uint8Array): StreamRumor {
  const { content, created_at, kind, pubkey, tags } = rumor;
  if (tags.some(([name]) => name === 'eh')) return rumor;
  const unbound = tags.filter(([name]) => name !== 'eb');
  return rumorWithId({ kind, content, tags: [...unbound, ...bindingTags(binding)], created_at, pubkey });
}
