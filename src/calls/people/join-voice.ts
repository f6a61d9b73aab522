import { getCurrentUser } from '#src/accounts/login/current-user.ts';
import { avBrokersOf, firstReachableVoiceBroker } from '#src/core/voice/brokers.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { canJoinVoiceChannel } from '#src/community/protocol/rules/voice-access.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { controlsOf } from '../provider/call-controls.ts';
import { OngoingCall } from '../provider/call-provider.tsx';
import type { HeldCallStore } from '../provider/held-call.ts';
import { shownControlState } from '../signals/roster-watch.ts';
import type { ActiveCall, BrokerOrigin } from '../types.ts';

const MESSAGES = messageDescriptorMap({
  cantConnect: { id: 'tavrinePage.voice.cantConnect', defaultMessage: "You can't connect to this channel" },
  unavailable: { id: 'tavrinePage.voice.unavailable', defaultMessage: 'Voice unavailable' },
  communityServersDown: {
    id: 'tavrinePage.voice.communityServersDown',
    defaultMessage:
      "None of this community's voice servers answered. Your own server isn't used here, because a community that sets voice servers uses only those.",
  },
  noServer: {
    id: 'tavrinePage.voice.noServer',
    defaultMessage:
      'No reachable voice server. Add one to this community under Settings → Network, or set your own under Settings → Voice.',
  },
});

export const isInCallOf = (activeCall: ActiveCall | undefined, { idHex }: Pick<CommunityChannel, 'idHex'>): boolean =>
  activeCall?.tavrine?.channel.idHex === idHex;

/** The user's latest choice. Brokers respond late and in any order. */
let newestChoice: symbol | undefined;

/** Joins the channel's call, or tells the user why that isn't possible. `broker` is one that has just responded. */
export async function joinVoice(
  store: HeldCallStore,
  community: Community,
  channel: CommunityChannel,
  broker?: BrokerOrigin,
): Promise<void> {
  const choice = Symbol(channel.name);
  newestChoice = choice;
  const me = getCurrentUser().user?.pubkey;
  const before = store.held().activeCall;
  if (!me || isInCallOf(before, channel)) return;
  const state = shownControlState(community);
  if (!canJoinVoiceChannel(state, channel.idHex, channel.isPrivate, me)) {
    toast({ title: translate(MESSAGES.cantConnect), variant: 'destructive' });
    return;
  }
  OngoingCall.preload();
  const named = avBrokersOf(state?.metadata);
  const found = broker ?? (await firstReachableVoiceBroker(channel.voice.room.pk, named));
  // The user may have accepted another call or switched accounts meanwhile.
  const { activeCall } = store.held();
  const isElsewhere = activeCall !== undefined && activeCall.groupId !== before?.groupId;
  if (newestChoice !== choice || isElsewhere || getCurrentUser().user?.pubkey !== me) return;
  if (found) return controlsOf(store).actions.joinTavrineCall({ community, channel, broker: found });
  toast({
    title: translate(MESSAGES.unavailable),
    description: translate(named.length > 0 ? MESSAGES.communityServersDown : MESSAGES.noServer),
    variant: 'destructive',
  });
}
