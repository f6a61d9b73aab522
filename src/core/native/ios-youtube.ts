// The iOS shell's own player, because this site's videos don't play inside the shell's page.
import { isIos } from '../config/platform.ts';
import { isNativePluginAvailable, nativePlugin } from './native-plugin.ts';

const PLUGIN = 'SarvikYouTube';

/** A video, a playlist, or a video within a playlist. */
export interface YouTubeRequest {
  readonly videoId?: string | undefined;
  readonly playlistId?: string | undefined;
  readonly startSeconds?: number | undefined;
  readonly autoplay?: boolean | undefined;
}

const player = nativePlugin<{ open(request: YouTubeRequest): Promise<void> }>(PLUGIN);

export const isNativeYouTubeAvailable = (): boolean => isIos() && isNativePluginAvailable(PLUGIN);

/** False when the shell has no player or the player fails. */
export async function openYouTubeNative(request: YouTubeRequest): Promise<boolean> {
  if (!isNativeYouTubeAvailable()) return false;
  try {
    await player.open(request);
    return true;
  } catch {
    return false;
  }
}
