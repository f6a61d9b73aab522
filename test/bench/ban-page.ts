// A page that acts as a member's device. The benchmark can close it and open it again.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { FixtureMember } from '#src/community/sync/channel.fixture.ts';
import { communityFromEntry, joinMaterialFromCommunity } from '#src/community/sync/list/join-material.ts';
import type { JoinMaterial } from '#src/community/sync/list/types.ts';
import { KeyDevice } from '#src/community/sync/rekey/key-device.fixture.ts';

export interface BanPage {
  openDevice(material: JoinMaterial, pubkey: string, secretKey: readonly number[]): Promise<void>;
  /** Bans the member and changes the keys. Resolves to the new keys. */
  ban(target: string): Promise<JoinMaterial>;
  /** Applies the new keys. Resolves to the root's epoch. */
  follow(): Promise<number>;
}

let device: KeyDevice;

Object.assign(globalThis, {
  async openDevice(material, pubkey, secretKey) {
    const community = communityFromEntry({ community_id: material.community_id, current: material, added_at: 1 })!;
    device = new KeyDevice({ pubkey, sk: new Uint8Array(secretKey) } as FixtureMember, community);
    await device.state();
  },
  async ban(target) {
    const { banned } = await device.state();
    if (!banned.has(target as Pubkey)) await device.ban(target as Pubkey);
    await device.refound({ exclude: [target as Pubkey] });
    return joinMaterialFromCommunity(device.community, { relays: device.community.relays });
  },
  async follow() {
    await device.follow();
    return Number(device.community.rootEpoch);
  },
} satisfies BanPage);
