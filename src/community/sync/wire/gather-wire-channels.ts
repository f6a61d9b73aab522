// Determines which channels are in the live subscription, and the rules for their notifications.
import { nowSeconds } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { wireKeyForCommunity } from '#src/core/names/wire-scopes.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import {
  deferFromWire,
  endWireDeferral,
  isWireDeferred,
  isWireFocused,
  markWireFocusedQuietly,
  wireDeferralsReady,
} from '#src/core/wire/wire-focus.ts';
import { currentPause } from '#src/community/protocol/fold/pause-signal.ts';
import { channelWriterAllowlist, channelWriters } from '#src/community/protocol/rules/channel-members.ts';
import { channelMutedMembers } from '#src/community/protocol/rules/muted-members.ts';
import { everyoneMayMentionAll } from '#src/community/protocol/rules/everyone-mentions.ts';
import { everyoneMentioners, mentionableRolesOf } from '#src/community/protocol/rules/role-mentions.ts';
import type { Community, CommunityChannel, ControlState } from '#src/community/protocol/types.ts';
import { buildCommunityChannelList } from '../channels/build-channel-list.ts';
import { secretStreamKeys } from '../channels/living-streams.ts';
import { prepareStreamKeys } from '../keys/derive-stream-keys.ts';
import { readDissolvedAt } from '../control/dissolution.ts';
import { loadFoldedControlState } from '../control/fold-control.ts';
import { storedGuestbookExtras } from '../control/stored-guestbook-extras.ts';
import { refreshCommunityState } from './community-state.ts';
import type { RoomMarks, WireChannelInput } from './types.ts';
import { hasUnreadInCommunity } from './unread-in-community.ts';

export interface WireChannelContext {
  readonly self: Pubkey;
  /** If omitted, all communities are included unless they are paused. */
  readonly marks?: RoomMarks;
  /** Called when a community returns to the live subscription, because messages are missing. */
  readonly onBack: (community: Community) => void;
}

export async function gatherWireChannels(
  communities: readonly Community[],
  context: WireChannelContext,
): Promise<WireChannelInput[]> {
  await wireDeferralsReady();
  const gathered = await Promise.all(
    communities.map(async (community) => {
      try {
        return await gatherOf(community, context);
      } catch (error) {
        console.error('A community could not be followed live:', error);
        return [];
      }
    }),
  );
  return gathered.flat();
}

async function gatherOf(community: Community, context: WireChannelContext): Promise<WireChannelInput[]> {
  const { idHex, relays } = community;
  if (relays.length === 0 || (await readDissolvedAt(idHex)) !== undefined) return [];
  const state = (await loadFoldedControlState(idHex)) ?? (await refreshCommunityState(community));
  const channels = buildCommunityChannelList(community, state).filter(({ streams }) => streams.length > 0);
  if (!(await staysOnWire(community, state, channels, context))) return [];
  await prepareStreamKeys(channels);
  registerStreamAuthKeys(channels.flatMap(secretStreamKeys), relays);

  const { timeouts = [], nicknames = {} } = state ? await storedGuestbookExtras(community, state) : {};
  const roleMentions = state ? mentionableRolesOf(state.roster, context.self) : [];
  const ofCommunity = {
    relays,
    communityIdHex: idHex,
    community,
    banned: state?.banned ?? new Set<Pubkey>(),
    ...(roleMentions.length > 0 && { roleMentions }),
    mentionEveryoneAuthors: new Set(state ? everyoneMentioners(state.roster, state.ownerHex) : [community.owner]),
    ...(state && everyoneMayMentionAll(state.roster) && { mentionEveryoneAnyone: true as const }),
    ...(timeouts.length > 0 && { timeouts }),
    ...(Object.keys(nicknames).length > 0 && { nicknames }),
  };
  return channels.map((channel) => ({ ...ofCommunity, ...(state && authorsOf(state, channel)), channel }));
}

/**
 * Whether the community stays in the live subscription. It can be left out if it wouldn't trigger notifications and
 * already has unread messages.
 */
async function staysOnWire(
  community: Community,
  state: ControlState | undefined,
  channels: readonly CommunityChannel[],
  { marks, onBack }: WireChannelContext,
): Promise<boolean> {
  const { idHex } = community;
  const key = wireKeyForCommunity(idHex);
  // Older builds stored only the id.
  const wasDeferred = [key, idHex].some(isWireDeferred);
  const isPaused = state !== undefined && currentPause(state, nowSeconds()) !== undefined;
  const canWait =
    marks !== undefined &&
    !isWireFocused(key) &&
    !channels.some((channel) => marks.notifies(idHex, channel.idHex)) &&
    (await hasUnreadInCommunity(community, channels, state, marks));
  if (isPaused || canWait) {
    if (!wasDeferred) deferFromWire(key);
    return false;
  }
  if (wasDeferred) {
    markWireFocusedQuietly(key);
    endWireDeferral(key);
    endWireDeferral(idHex);
    onBack(community);
  }
  return true;
}

function authorsOf(state: ControlState, { idHex }: CommunityChannel) {
  const denied = channelMutedMembers(state, idHex);
  const managers = channelWriterAllowlist(state, idHex);
  const writers = channelWriters(state, idHex);
  return {
    ...(denied.length > 0 && { sendDenied: new Set(denied) }),
    ...(managers && { postAuthors: new Set(managers) }),
    ...(writers && { writerAuthors: new Set(writers) }),
  };
}
