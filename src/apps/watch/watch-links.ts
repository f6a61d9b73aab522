// Determines which links can be watched together.
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { isPrivateHost } from '#src/core/urls/private-host.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { youTubeVideoIdOf } from '#src/chat/render/link-cards/players.ts';
import { SERVICES } from '#src/chat/render/link-cards/services.ts';
import type { WatchItem } from './watch-state.ts';

export const LINK_FAULTS = messageDescriptorMap({
  notAVideo: {
    id: 'watchalong.notAVideo',
    defaultMessage: 'Paste a YouTube link or a direct link to a video file (.mp4, .webm, …)',
  },
  localNetwork: { id: 'watchalong.localNetwork', defaultMessage: "Local network links can't be shared" },
  liveStream: { id: 'watchalong.liveStream', defaultMessage: "Live streams (.m3u8) aren't supported" },
});

/** At least one of them is defined. */
export interface YouTubeIds {
  readonly videoId?: string | undefined;
  readonly playlistId?: string | undefined;
}

export type WatchLink =
  | ({ readonly kind: 'youtube' } & YouTubeIds)
  | { readonly kind: 'video'; readonly url: string }
  | { readonly kind: 'invalid'; readonly fault: keyof typeof LINK_FAULTS };

const VIDEO_ID = /^[\w-]{11}$/;
const PLAYLIST_ID = /^[\w-]{10,100}$/;
const NAMED_PLAYLIST = /^(?:PL|UU|LL|FL|RD|OL)[\w-]{10,98}$/;
const VIDEO_FILE = /\.(?:mp4|m4v|webm|mov|ogv|mkv)$/i;
/** Media servers name files by their hash. */
const HASH_NAME = /^[\da-f]{64}(?:\.[a-z\d]+)?$/i;

export function classifyWatchLink(pasted: string): WatchLink {
  const address = pasted.trim();
  const ids = parseYouTubeIds(address);
  if (ids) return { kind: 'youtube', ...ids };
  const url = parseUrl(address);
  if (!url || !/^https?:$/.test(url.protocol)) return { kind: 'invalid', fault: 'notAVideo' };
  if (isPrivateHost(url.href)) return { kind: 'invalid', fault: 'localNetwork' };
  if (/\.m3u8?$/i.test(url.pathname)) return { kind: 'invalid', fault: 'liveStream' };
  if (!VIDEO_FILE.test(url.pathname) && !HASH_NAME.test(url.pathname.slice(1))) {
    return { kind: 'invalid', fault: 'notAVideo' };
  }
  return { kind: 'video', url: url.href };
}

/** What this build can play of an item; other builds may support more. */
export function playableOf({
  playlistId,
  url,
  videoId,
}: WatchItem): Exclude<WatchLink, { kind: 'invalid' }> | undefined {
  const ids = youTubeIdsFrom(videoId, playlistId);
  if (ids) return { kind: 'youtube', ...ids };
  const link = url === undefined ? undefined : classifyWatchLink(url);
  return link?.kind === 'video' ? link : undefined;
}

function parseYouTubeIds(address: string): YouTubeIds | undefined {
  if (VIDEO_ID.test(address)) return { videoId: address };
  if (NAMED_PLAYLIST.test(address)) return { playlistId: address };
  const url = parseUrl(address);
  if (!url) return undefined;
  // The service's music site has the same addresses.
  url.hostname = url.hostname.replace(/^music\./, '');
  const host = url.hostname.replace(/^(?:www|m)\./, '');
  if (host !== SERVICES.youtube.site && host !== SERVICES.youtube.short) return undefined;
  return youTubeIdsFrom(youTubeVideoIdOf(url), url.searchParams.get('list'));
}

/** The ids become part of addresses, so only valid characters are accepted. */
function youTubeIdsFrom(video?: string, playlist?: string | null): YouTubeIds | undefined {
  const videoId = video && VIDEO_ID.test(video) ? video : undefined;
  const playlistId = playlist && PLAYLIST_ID.test(playlist) ? playlist : undefined;
  return videoId || playlistId ? { ...(videoId && { videoId }), ...(playlistId && { playlistId }) } : undefined;
}

/** The name of the file, or the host if there is no readable name. Undefined if the address is invalid. */
export function watchItemTitle(address: string): string | undefined {
  const url = parseUrl(address);
  try {
    const name = decodeURIComponent(url?.pathname.split('/').at(-1) ?? '');
    return name === '' || HASH_NAME.test(name) ? url?.hostname : name;
  } catch {
    return undefined; // Not every path can be decoded.
  }
}
