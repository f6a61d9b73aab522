import { useMemo } from 'react';
import { compareTexts } from '#src/core/compare-texts.ts';
import { dmRelaysOf, RELAY_SETTINGS } from '#src/core/config/account-relays.ts';
import type { PushPrefs } from '#src/core/config/app-config.ts';
import { HAS_GROUP_PAGES } from '#src/core/config/build-config.ts';
import { normalizeRelayList, normalizeRelayUrl } from '#src/core/config/relay-url.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { COMMUNITY_ROOM_PREFIX, groupReadKey } from '#src/core/names/room-keys.ts';
import { useDmRelayList } from '#src/accounts/lists/dm-relays/use-dm-relay-list.ts';
import { useKnownPeers } from '#src/accounts/lists/follows/use-known-peers.ts';
import type { GroupRef } from '#src/accounts/lists/groups/group-list.ts';
import { useUserGroupList } from '#src/accounts/lists/groups/use-user-group-list.ts';
import { type RoomLevel, useNotificationLevels } from '#src/accounts/lists/use-notification-levels.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import {
  notificationSettingsSettled,
  useNotificationSettingsReady,
} from '#src/accounts/settings/notification-settings-ready.ts';
import { buildPushWatches } from '../push/watches/build-push-watches.ts';
import { pushWatchPlane } from '../push/watches/watch-plane.ts';
import type { LeveledGroup } from '../push/watches/types.ts';
import { dmLevelsFromNotifLevels } from './dm-levels.ts';
import type { NotificationConfig } from './types.ts';
import { useCommunityNotificationSubs } from './use-community-subs.ts';

/** Collects what all notifiers need to know that work while the app is closed. */
export function useNotificationConfig(prefs: PushPrefs): NotificationConfig {
  const self = useCurrentUser().user?.pubkey;
  const settings = useSettings([...RELAY_SETTINGS, 'dmsDisabled', 'notifLevels', 'automaticSettingsSync']);
  const levels = useNotificationLevels();
  const groupList = useUserGroupList().data;
  const dmRelayList = useDmRelayList();
  const peers = useKnownPeers();
  const communities = useCommunityNotificationSubs();
  const isSettled = notificationSettingsSettled(useNotificationSettingsReady(self), settings.automaticSettingsSync);

  const dmRelays = settings.dmsDisabled
    ? []
    : normalizeRelayList([...dmRelaysOf(settings), ...dmRelayList.relays]).toSorted();
  const dmLevels = dmLevelsFromNotifLevels(settings.notifLevels);
  const tavrine = communities.subs.map((sub) => {
    const level = levels.tavrineChannelLevel(COMMUNITY_ROOM_PREFIX, sub.communityId, sub.channelId);
    return {
      ...sub,
      mentionOnly: level === 'mentions' || level === 'answers',
      muted: level === 'nothing',
      ...(level === 'answers' && { answersOnly: true as const }),
    };
  });

  const { fellows, knownPeers } = peers;
  // Memoised, because there can be thousands, and this re-renders with each change of a community.
  const dmKnownPeers = useMemo(() => [...new Set([...knownPeers, ...fellows])].toSorted(), [fellows, knownPeers]);

  const dmConfigReady = peers.configurationReady;
  const tavrineConfigReady = communities.configReady;
  // Without group pages, a notification about a group couldn't be opened.
  const groups = leveledGroups((HAS_GROUP_PAGES && groupList?.groups) || [], levels.channelLevel);
  const planes = {
    groups: isSettled && groupList?.wireReady === true && !groupList.decryptFailed,
    dm: isSettled && dmConfigReady && dmRelayList.isReady,
    tavrine: isSettled && communities.ready,
  };
  const watches =
    self && isSettled
      ? buildPushWatches({
          pubkey: self,
          prefs,
          nip29Groups: groups,
          dmRelays,
          dmFollows: peers.knownPeers,
          dmLevels,
          tavrine,
        })
      : [];
  return {
    // An incomplete part would replace what was registered before.
    specs: watches.filter(({ id }) => {
      const plane = pushWatchPlane(id);
      return (plane !== 'dm' || dmConfigReady) && (plane !== 'tavrine' || tavrineConfigReady);
    }),
    tavrine,
    leftCommunities: communities.left,
    groups,
    dmRelays,
    dmRelaysReady: dmRelayList.isReady,
    dmFollows: peers.knownPeers,
    dmKnownPeers,
    dmKnownConversationKeys: peers.knownConversationKeys,
    dmMutedPeers: peers.mutedPeers,
    dmLevels,
    notificationSettingsReady: isSettled,
    dmConfigReady,
    tavrineConfigReady,
    configReady: isSettled && dmConfigReady && tavrineConfigReady,
    planes,
    watchSetReady: planes.groups && planes.dm && planes.tavrine,
  };
}

/** Without duplicates and muted groups. */
function leveledGroups(
  groups: readonly GroupRef[],
  levelOf: (relay: RelayUrl, group: string) => RoomLevel,
): LeveledGroup[] {
  const distinct = new Map<string, LeveledGroup>();
  for (const { id, relay: address } of groups) {
    const relay = normalizeRelayUrl(address);
    const level = relay && id ? levelOf(relay, id) : 'nothing';
    if (relay && level !== 'nothing') distinct.set(groupReadKey(relay, id), { relay, groupId: id, level });
  }
  return [...distinct.values()].toSorted(
    (a, b) => compareTexts(a.relay, b.relay) || compareTexts(a.groupId, b.groupId),
  );
}
