// For tests: a community whose members write valid and invalid editions.
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { ControlEdition, EditionAuthority, Hex64, StreamRumor } from '../types.ts';
import { buildControlEditionRumor, type EditionFields } from './build-control-edition.ts';
import { decodeControlEdition } from './decode-control-edition.ts';
import { EntityIds } from './entity-ids-of.ts';
import { openedOf } from './opened-of.ts';

export const idOf = (digit: string): Hex64 => digit.repeat(64);
export const keyOf = (digit: string): Pubkey => idOf(digit) as Pubkey;

export interface WriteOptions {
  /** The previous edition. Defaults to the newest one of the entity; `null` for none. */
  readonly after?: ControlEdition | null;
  readonly fields?: Partial<EditionFields>;
}

export class CommunityFixture {
  readonly communityId = new Uint8Array(32).fill(7);
  readonly ids = new EntityIds(this.communityId);
  readonly owner = keyOf('0');
  readonly editions: ControlEdition[] = [];
  private readonly heads = new Map<Hex64, ControlEdition>();
  readonly isRanked: boolean;
  private secs = 1_700_000_000;

  constructor(isRanked: boolean) {
    this.isRanked = isRanked;
  }

  /** The last edition written, whether it counts or not. */
  headOf(entity: Hex64): ControlEdition | undefined {
    return this.heads.get(entity);
  }

  /** Cites the author's current grant. */
  citationOf(author: Pubkey): EditionAuthority | undefined {
    const grant = author === this.owner ? undefined : this.headOf(this.ids.grant(author));
    return grant && { entityId: grant.entityId, version: grant.version, editionHash: grant.selfHash };
  }

  write(
    author: Pubkey,
    vsk: string,
    entity: Hex64,
    content: string,
    { after, fields }: WriteOptions = {},
  ): ControlEdition {
    const previous = after === undefined ? this.headOf(entity) : (after ?? undefined);
    const rumor = buildControlEditionRumor({
      vsk,
      entityId: hexToBytes(entity),
      content,
      version: (previous?.version ?? 0n) + 1n,
      prevHash: previous?.selfHash,
      authority: this.citationOf(author),
      binding: this.isRanked ? this.ids.binding : undefined,
      actorPubkey: author,
      createdAtSecs: this.secs++,
      ...fields,
    });
    return this.take(rumor);
  }

  /** Also accepts rumors that a device has planned itself. */
  take(rumor: StreamRumor): ControlEdition {
    const edition = decodeControlEdition(openedOf(rumor));
    this.editions.push(edition);
    this.heads.set(bytesToHex(edition.entityId), edition);
    return edition;
  }
}
