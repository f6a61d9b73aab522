import { useSyncExternalStore } from 'react';
import { useCallFeatures, useCallIdentityResolver, useStreamWatching } from '../context.ts';
import { useRoomState } from '../rooms/room-state.ts';
import { subscribeVoicePermissions, voiceMayVideo } from '../signals/permission-resolver.ts';
import { planTiles, type StagePlan } from './tiles/plan-tiles.ts';

/** The tiles of the current call. */
export function useStagePlan(): StagePlan {
  const { participants } = useRoomState();
  const resolve = useCallIdentityResolver();
  const { watching } = useStreamWatching();
  const { hevcScreenShare: ownScreen } = useCallFeatures();
  const allowed = useAllowedPictures(participants.map(({ identity }) => resolve(identity).pubkey));
  return planTiles(participants, {
    resolve,
    watching,
    mayVideo: (pubkey) => allowed.has(pubkey),
    ownScreen: {
      isShown: ownScreen?.active === true && ownScreen.previewTrack?.readyState === 'live',
      publisher: ownScreen?.publisherIdentity,
    },
  });
}

/** The people whose video may be shown. Permissions can change without anybody joining or leaving. */
function useAllowedPictures(pubkeys: readonly string[]): ReadonlySet<string> {
  const allowed = useSyncExternalStore(subscribeVoicePermissions, () => JSON.stringify(pubkeys.filter(voiceMayVideo)));
  return new Set(JSON.parse(allowed) as string[]);
}
