import type { YouTubeRequest } from '#src/core/native/ios-youtube.ts';
import { SERVICES } from './services.ts';

/** Opens the page in a new window at the current position. */
export function openYouTubePage({ playlistId, startSeconds = 0, videoId }: YouTubeRequest): void {
  const query = new URLSearchParams({
    ...(videoId && { v: videoId }),
    ...(playlistId && { list: playlistId }),
    ...(startSeconds >= 1 && { t: `${Math.floor(startSeconds)}s` }),
  });
  const page = videoId ? 'watch' : 'playlist';
  window.open(`https://www.${SERVICES.youtube.site}/${page}?${query}`, '_blank', 'noopener,noreferrer');
}
