import { useEffect, useEffectEvent, useRef } from 'react';
import { useAppContext } from '#src/core/config/app-context.ts';
import { useFromSettings } from '#src/core/config/use-setting.ts';
import { tavrineChannelReadKey } from '#src/core/names/room-keys.ts';

/** Whoever only passes through a channel doesn't come back to it. */
const SAVE_DELAY_MS = 1_500;

/** The channel in which the account was last in this community. */
export const useLastChannel = (communityId: string | undefined): string | undefined =>
  useFromSettings((config) => communityId && config.lastChannelByServer[tavrineChannelReadKey(communityId)]);

/** `place`: a community by its read key, or a server by its address. */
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
