// A member's device in a page of its own, which can be closed and opened again.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { FixtureMember } from '#src/community/sync/channel.fixture.ts';
import { communityFromEntry, joinMaterialFromCommunity } from '#src/community/sync/list/join-material.ts';
import type { JoinMaterial } from '#src/community/sync/list/types.ts';
import { KeyDevice } from '#src/community/sync/rekey/key-device.fixture.ts';

export interface BanPage {
  openDevice(material: JoinMaterial, pubkey: string, secretKey: readonly number[]): Promise<void>;
  /** Resolves to the keys that the device has then. */
  ban(target: string): Promise<JoinMaterial>;
  /** Takes up the new keys. Resolves to the epoch of the root. */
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
