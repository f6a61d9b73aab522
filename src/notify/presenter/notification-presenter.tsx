import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useState } from 'react';
import { useKnownPeers } from '#src/accounts/lists/follows/use-known-peers.ts';
import { useUserGroupList } from '#src/accounts/lists/groups/use-user-group-list.ts';
import { useMuteList } from '#src/accounts/lists/mutes/use-mute-list.ts';
import { useNotificationLevels } from '#src/accounts/lists/use-notification-levels.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import {
  notificationSettingsSettled,
  useNotificationSettingsReady,
} from '#src/accounts/settings/notification-settings-ready.ts';
import { useReadState } from '#src/accounts/read-marks/read-state-context.ts';
import { isNativePlatform } from '#src/core/config/platform.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useBlossomServers, useMediaPolicy } from '#src/core/media/use-media-policy.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { buildMutedWordMatcher } from '#src/chat/render/text/muted-words.ts';
import { joinedMsOf } from '#src/community/sync/list/live-entries.ts';
import { useCommunityEntries } from '#src/community/sync/list/use-community-entries.ts';
import { StartedConversationsProvider } from '#src/dm/index/started-conversations-provider.tsx';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { groupRelays } from './group-relays.ts';
import { PresenterMemory } from './presenter-memory.ts';
import { startPresenter, type PresenterHost } from './start-presenter.ts';
import { useShownAvatars } from './use-shown-avatars.ts';

/** Notifies while the app is open. The phone shells have their own services for that. */
export function NotificationPresenter() {
  const self = useCurrentUser().user?.pubkey;
  const isReady = useNotificationSettingsReady(self);
  const { automaticSettingsSync } = useSettings(['automaticSettingsSync']);
  if (!self || isNativePlatform()) return null;
  return (
    <StartedConversationsProvider>
      <Presenter key={self} self={self} isSettled={notificationSettingsSettled(isReady, automaticSettingsSync)} />
    </StartedConversationsProvider>
  );
}

/** If a relay or a remote signer never answers, notifications by the device's settings are better than none. */
const PATIENCE_MS = 20_000;

interface PresenterProps {
  readonly self: Pubkey;
  readonly isSettled: boolean;
}

function Presenter({ isSettled, self }: PresenterProps) {
  const [memory] = useState(() => new PresenterMemory(self));
  useEffect(() => memory.watchClock(), [memory]);
  const host = usePresenterHost(self);
  const readHost = useEffectEvent(() => host);
  // The lists say whom the account blocks and who is a stranger.
  const { isLoading: areListsLoading } = useKnownPeers();
  const isReady = useReadiness(isSettled && !areListsLoading);
  useEffect(() => (isReady ? startPresenter(memory, () => readHost()) : undefined), [isReady, memory]);
  const { getLastRead } = useReadState();
  useEffect(() => memory.forgetRead(getLastRead), [getLastRead, memory]);
  return null;
}

/** Turns true once the account is known well enough, or after a while, and stays true when lists are loaded again. */
function useReadiness(isKnown: boolean): boolean {
  const [isReady, setReady] = useState(false);
  useEffect(() => {
    if (isReady) return undefined;
    const timer = setTimeout(() => setReady(true), isKnown ? 0 : PATIENCE_MS);
    return () => clearTimeout(timer);
  }, [isKnown, isReady]);
  return isReady;
}

function usePresenterHost(self: Pubkey): PresenterHost {
  const { mutedWords, pushPrefs: prefs } = useSettings(['mutedWords', 'pushPrefs']);
  const { getLastRead } = useReadState();
  const { channelLevel, dmLevel, tavrineChannelLevel } = useNotificationLevels();
  const { isKnownConversation, knownConversationKeys } = useKnownPeers();
  const sources = {
    nostr: useNostr().nostr,
    queryClient: useQueryClient(),
    mediaPolicy: useMediaPolicy(),
    blossomServers: useBlossomServers(),
  };
  const navigate = useNavigate();
  return {
    ...sources,
    isAvatarShown: useShownAvatars(self),
    navigate: (path) => void navigate(path),
    around: {
      self,
      prefs,
      getLastRead,
      channelLevel,
      dmLevel,
      tavrineChannelLevel,
      mutedPubkeys: useMuteList().mutedPubkeys,
      isMutedText: buildMutedWordMatcher(mutedWords),
      groupRelays: groupRelays(useUserGroupList().data?.groups ?? []),
      joinedAtMs: new Map(useCommunityEntries().map((entry) => [entry.community_id, joinedMsOf(entry)])),
      isKnownConversation: (conversation) =>
        isKnownConversation(conversation.split(','), knownConversationKeys.includes(conversation)),
    },
  };
}
