// For tests: a community with moderators and a private channel, and a device for each member that a test asks for.
import { bytesToHex } from '@noble/hashes/utils.js';
import { vi } from 'vitest';
import { WebSocket } from 'ws';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { buildControlEditionRumor } from '#src/community/protocol/editions/build-control-edition.ts';
import {
  editionBindingKey,
  everyoneEntityId,
  grantEntityId,
  overwriteEntityId,
} from '#src/community/protocol/keys/entity-ids.ts';
import { parseHex32, randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import { serializeGrant } from '#src/community/protocol/roster/grant-content.ts';
import { serializeOverwrite } from '#src/community/protocol/roster/overwrite-content.ts';
import {
  DEFAULT_EVERYONE_PERMISSIONS,
  MANAGER_PERMISSIONS,
  PERMISSIONS,
} from '#src/community/protocol/roster/permissions.ts';
import { rankKeyBetween } from '#src/community/protocol/roster/reassign-rank-keys.ts';
import { serializeEveryone, serializeRoleV2 } from '#src/community/protocol/roster/role-content.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { startTestRelay, type TestRelay } from '../../../../test/network/relay.ts';
import { type FixtureMember, newMember } from '../channel.fixture.ts';
import { freshCommunity } from '../channels/fresh-community.ts';
import { controlWriteKey, wrapControlEdition } from '../control/wrap-control-edition.ts';
import type { KeyDevice } from './key-device.fixture.ts';

const newMembers = () => ({
  owner: newMember(),
  /** Both may ban. */
  mod: newMember(),
  otherMod: newMember(),
  alice: newMember(),
  bob: newMember(),
  eve: newMember(),
});
type Name = keyof ReturnType<typeof newMembers>;

/** Bob is the only member who can't see the back room. */
const BACK_ROOM: readonly Name[] = ['mod', 'otherMod', 'alice', 'eve'];

export interface KeyCommunity {
  readonly relays: readonly TestRelay[];
  readonly members: Readonly<Record<Name, FixtureMember>>;
  readonly community: Community;
  readonly general: ChannelId;
  readonly backRoom: ChannelId;
  /**
   * Opens a device with the community's first keys. Each device has its own modules, and so its own memory and storage.
   */
  readonly deviceOf: (name: Name) => Promise<KeyDevice>;
  readonly close: () => Promise<void>;
}

export async function openKeyCommunity(): Promise<KeyCommunity> {
  vi.stubGlobal('WebSocket', WebSocket);
  // Devices that run in one process must not share locks.
  vi.stubGlobal('navigator', { onLine: true });
  const relays = await Promise.all([startTestRelay({ login: 'streams' }), startTestRelay(), startTestRelay()]);
  const urls = relays.map(({ url }) => url);
  const members = newMembers();
  const [generalId, backRoomId] = [randomKey32(), randomKey32()];
  const [general, backRoom] = [bytesToHex(generalId) as ChannelId, bytesToHex(backRoomId) as ChannelId];
  const founded = freshCommunity('Harbour', members.owner.pubkey, urls).community;
  const room = { id: backRoomId, key: randomKey32(), epoch: 0n, name: 'back room', priors: [] };
  const community = { ...founded, privateChannels: [room] };

  const { id } = community;
  const signer = new SecretKeySigner(members.owner.sk);
  const write = async (vsk: string, entityId: Uint8Array, content: string) => {
    const actorPubkey = members.owner.pubkey;
    const rumor = buildControlEditionRumor({
      vsk,
      entityId,
      content,
      version: 1,
      binding: editionBindingKey(id),
      actorPubkey,
      createdAtSecs: nowSeconds(),
    });
    const wrap = await wrapControlEdition(rumor, controlWriteKey(community), signer);
    for (const relay of relays) relay.add(wrap);
  };
  const roleId = randomKey32();
  const role = {
    roleId: bytesToHex(roleId),
    name: 'Moderator',
    permissions: MANAGER_PERMISSIONS,
    rank: rankKeyBetween()!,
    color: 0,
  };
  await write(EDITION.metadata, id, JSON.stringify({ name: 'Harbour', relays: urls }));
  await write(EDITION.role, everyoneEntityId(id), serializeEveryone(DEFAULT_EVERYONE_PERMISSIONS));
  await write(EDITION.role, roleId, serializeRoleV2(role));
  for (const { pubkey } of [members.mod, members.otherMod]) {
    const grant = serializeGrant({ member: pubkey, roleIds: [role.roleId] });
    await write(EDITION.grant, grantEntityId(id, parseHex32(pubkey)), grant);
  }
  await write(EDITION.channel, generalId, JSON.stringify({ name: 'general', private: false }));
  await write(EDITION.channel, backRoomId, JSON.stringify({ name: 'back room', private: true }));
  for (const name of BACK_ROOM) {
    const target = { kind: 'member', id: members[name].pubkey } as const;
    const overwrite = { scope: backRoom, target, allow: PERMISSIONS.VIEW_CHANNEL, deny: 0n };
    await write(EDITION.overwrite, overwriteEntityId(id, overwrite), serializeOverwrite(overwrite));
  }

  const devices: KeyDevice[] = [];
  return {
    relays,
    members,
    community,
    general,
    backRoom,
    deviceOf: async (name) => {
      const device = `${community.idHex} ${devices.length}`;
      vi.resetModules();
      vi.doMock('#src/core/names/databases.ts', async (load) => ({
        ...(await load<object>()),
        KV_DATABASE: `${device}:kv`,
        KV_CHANGES_CHANNEL: `${device}:changes`,
        tenantDatabaseName: (tenant: string) => `${device}:t:${tenant}`,
      }));
      const { KeyDevice: Device } = await import('./key-device.fixture.ts');
      const privateChannels = name === 'bob' ? [] : community.privateChannels;
      devices.push(new Device(members[name], { ...community, privateChannels }));
      return devices.at(-1)!;
    },
    close: async () => {
      for (const device of devices) await device.close();
      await Promise.all(relays.map((relay) => relay.close()));
    },
  };
}
