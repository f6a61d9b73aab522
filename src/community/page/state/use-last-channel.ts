import { useEffect, useEffectEvent, useRef } from 'react';
import { useAppContext } from '#src/core/config/app-context.ts';
import { useFromSettings } from '#src/core/config/use-setting.ts';
import { tavrineChannelReadKey } from '#src/core/names/room-keys.ts';

/** Channels that are only open briefly aren't remembered. */
const SAVE_DELAY_MS = 1_500;

/** The channel that the account last opened in this community. */
export const useLastChannel = (communityId: string | undefined): string | undefined =>
  useFromSettings((config) => communityId && config.lastChannelByServer[tavrineChannelReadKey(communityId)]);

/** `place`: the read key of a community, or the address of a server. */
export function useRememberChannel(place: string, channelId: string | undefined): void {
  const { updateConfig } = useAppContext();
  const unsaved = useRef<string>(undefined);
  const save = useEffectEvent(() => {
    const id = unsaved.current;
    if (!id) return;
    unsaved.current = undefined;
    updateConfig((config) => {
      const { lastChannelByServer } = config;
      if (lastChannelByServer[place] === id) return config;
      return { ...config, lastChannelByServer: { ...lastChannelByServer, [place]: id } };
    });
  });
  useEffect(() => {
    if (!channelId) return undefined;
    unsaved.current = channelId;
    const timer = setTimeout(() => save(), SAVE_DELAY_MS);
    return () => clearTimeout(timer);
  }, [channelId]);
  useEffect(() => () => save(), []);
}
