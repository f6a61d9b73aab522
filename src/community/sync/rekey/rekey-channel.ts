import { bytesToHex } from '@noble/hashes/utils.js';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { hasCommunityPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { outranks } from '#src/community/protocol/roster/outranks.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { ChannelKey, Community, ControlState } from '#src/community/protocol/types.ts';
import { readDissolvedAt } from '../control/dissolution.ts';
import { encodePrivateChannelEntries } from '../list/join-material.ts';
import {
  beginChannelRekey,
  type ChannelRekeyNote,
  channelRekeyNotes,
  endChannelRekey,
  latestChannelRekey,
  noteChannelRekey,
} from './channel-rekey-notes.ts';
import { communityNow } from './community-now.ts';
import { withChannelKeys } from './key-locks.ts';
import { REKEY_TEXTS, requireCipher } from './rekey-texts.ts';
import { resealChannels } from './reseal-channels.ts';
import { findOwnChannelRotations, rotateChannelKey } from './rotate-channel-key.ts';
import type { ChannelRekeyRequest, KeyAccess } from './types.ts';

const TEXTS = messageDescriptorMap({
  noChannelKey: { id: 'useRekey.noChannelKey', defaultMessage: "You don't hold this channel's key." },
  needsPermission: {
    id: 'useRekey.channelRotateNeedsPermission',
    defaultMessage: "Changing a channel's key needs the Manage channels permission.",
  },
  dontOutrankCut: {
    id: 'useRekey.dontOutrankCut',
    defaultMessage:
      "{count, plural, one {You don't outrank one of the members this would cut, so they would ignore the new keys.} other {You don't outrank # of the members this would cut, so they would ignore the new keys.}}",
  },
});

/** Replaces the key of a private channel. Changes run one after another. Rejects with a message for the user. */
export function rekeyChannel(
  access: KeyAccess,
  community: Community,
  state: ControlState | undefined,
  request: ChannelRekeyRequest,
): Promise<void> {
  const note = noteChannelRekey(access.user.pubkey, community.idHex, request);
  // If one key were announced twice, each member would only find a copy in one of the announcements.
  return withChannelKeys(access, community, async (now) => {
    // The code that completes unfinished requests may already have done this.
    if (!(await latestChannelRekey(note))) return;
    try {
      await replaceKey(access, now, state, note);
    } finally {
      // If it fails, the user is told and can try again.
      await endChannelRekey(note);
    }
  });
}

/** Completes requests by closed tabs. */
export const finishChannelRekeys = (
  access: KeyAccess,
  community: Community,
  state: ControlState | undefined,
): Promise<void> =>
  withChannelKeys(access, community, async (now) => {
    for (const listed of channelRekeyNotes(access.user.pubkey, now.idHex)) {
      const note = await latestChannelRekey(listed);
      if (!note) continue;
      await replaceKey(access, communityNow(access, now.idHex) ?? now, state, note);
      await endChannelRekey(note);
    }
  });

async function replaceKey(
  access: KeyAccess,
  community: Community,
  state: ControlState | undefined,
  note: ChannelRekeyNote,
): Promise<void> {
  const { request } = note;
  const { channelIdHex, epoch } = request;
  const { user } = access;
  if ((await readDissolvedAt(community.idHex)) !== undefined) throw new Error(translate(REKEY_TEXTS.dissolved));
  requireCipher(user);
  const channel = community.privateChannels.find(({ id }) => bytesToHex(id) === channelIdHex);
  if (!channel) throw new Error(translate(TEXTS.noChannelKey));
  requireRight(community, state, user.pubkey, request);
  if (epoch !== undefined && channel.epoch !== epoch) return;
  beginChannelRekey(note, channel.epoch);
  await announceNewKey(access, community, state, channel, request);
}

async function announceNewKey(
  access: KeyAccess,
  community: Community,
  state: ControlState | undefined,
  channel: ChannelKey,
  { channelIdHex, keepRecipients, removedTargets }: ChannelRekeyRequest,
): Promise<void> {
  const { changeList, pool, user } = access;
  const recipients = [...new Set([user.pubkey, ...keepRecipients])];
  const earlier = (await findOwnChannelRotations(pool, community, [channel], user.pubkey)).get(channelIdHex);
  const rotation = { community, state, channel, recipients, removed: removedTargets, earlier };
  const next = await rotateChannelKey(access, rotation);
  // The relays have it, so this device can find its own announcement if anything fails from here on.
  await adoptOwnKeys(changeList, community.idHex, [next]).catch(() => {});
  await resealChannels(access, community, state, [next]).catch(() => {}); // A duty does this if it fails.
}

export const adoptOwnKeys = (
  changeList: KeyAccess['changeList'],
  communityId: string,
  channels: readonly ChannelKey[],
): Promise<unknown> =>
  changeList({ type: 'refresh-channels', communityId, channels: encodePrivateChannelEntries(channels), upsert: true });

function requireRight(
  { owner }: Community,
  state: ControlState | undefined,
  self: Pubkey,
  { forBan, removedTargets }: ChannelRekeyRequest,
): void {
  if (self === owner) return;
  const rights = [PERMISSIONS.MANAGE_CHANNELS, ...(forBan ? [PERMISSIONS.BAN] : [])];
  if (!state || !rights.some((bits) => hasCommunityPermission(state.roster, self, owner, bits))) {
    throw new Error(translate(TEXTS.needsPermission));
  }
  const above = removedTargets.filter((target) => target !== self && !outranks(state.roster, self, owner, target));
  if (above.length > 0) throw new Error(translate(TEXTS.dontOutrankCut, { count: above.length }));
}
