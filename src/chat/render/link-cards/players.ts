// Links to videos and music that can be played within a message.
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { giphyVideoUrl, isTenorViewPage } from './gif-links.ts';
import { SERVICES } from './services.ts';
import { videoApiUrlOf } from './video-api.ts';

export type PlayerLink =
  | { readonly type: 'youtube'; readonly videoId: string; readonly start?: number }
  | { readonly type: 'tweet' | 'instagram'; readonly id: string }
  | { readonly type: 'gif'; readonly src: string }
  | { readonly type: 'gif-page' }
  | { readonly type: 'video-api'; readonly api: string }
  | {
      readonly type: 'spotify' | 'streamable' | 'odysee';
      /** The URL of the player. */
      readonly frame: string;
      /** A single track needs less height than a list. */
      readonly isTrack?: boolean;
    };

export function parsePlayerLink(address: string): PlayerLink | undefined {
  const url = parseUrl(address);
  if (!url) return undefined;
  const gif = giphyVideoUrl(url);
  if (gif) return { type: 'gif', src: gif };
  if (isTenorViewPage(url)) return { type: 'gif-page' };
  const videoId = youTubeVideoIdOf(url);
  if (videoId) {
    const start = youTubeStartSeconds(url);
    return { type: 'youtube', videoId, ...(start && { start }) };
  }
  const post = postOf(url);
  if (post) return post;
  const host = url.hostname.replace(/^www\./, '');
  const { odysee, spotify, streamable } = SERVICES;
  if (host === spotify.player) {
    const [, kind, id] = /^\/(track|album|playlist|episode|show)\/([A-Za-z\d]+)/.exec(url.pathname) ?? [];
    if (!id) return undefined;
    return { type: 'spotify', frame: `https://${host}/embed/${kind}/${id}`, isTrack: kind === 'track' };
  }
  const api = videoApiUrlOf(url);
  if (api) return { type: 'video-api', api };
  if (host === streamable.site) {
    const [, id] = /^\/(?:e\/)?([A-Za-z\d]+)\/?$/.exec(url.pathname) ?? [];
    return id ? { type: 'streamable', frame: `https://${host}/e/${id}` } : undefined;
  }
  if (host !== odysee.site) return undefined;
  const [, claim] = /^\/(?:\$\/embed\/)?((?:@[^/]+\/)?[^/@$][^/]*)\/?$/.exec(url.pathname) ?? [];
  const time = url.searchParams.get('t') ?? '';
  const query = /^\d+$/.test(time) ? `?t=${time}` : '';
  return claim ? { type: 'odysee', frame: `https://${host}/$/embed/${claim}${query}` } : undefined;
}

/** Also accepts other sites that show posts from these two. */
function postOf({ hostname, pathname }: URL): PlayerLink | undefined {
  const host = hostname.replace(/^www\./, '').replace(/^(?:m|mobile)\./, '');
  if (SERVICES.twitter.sites.includes(host)) {
    const [, id] = /^\/[^/]+\/status\/(\d+)/.exec(pathname) ?? [];
    return id ? { type: 'tweet', id } : undefined;
  }
  if (!SERVICES.instagram.sites.includes(host)) return undefined;
  const [, id] = /\/(?:p|reels?|tv)\/([\w-]+)/.exec(pathname) ?? [];
  return id ? { type: 'instagram', id } : undefined;
}

/** The id is inserted into URLs, so it must have the exact format. */
export function youTubeVideoIdOf({ hostname, pathname, searchParams }: URL): string | undefined {
  const host = hostname.replace(/^(?:www|m)\./, '');
  const [, page, segment] = pathname.split('/');
  let id: string | null | undefined;
  if (host === SERVICES.youtube.short) id = page;
  else if (host !== SERVICES.youtube.site) return undefined;
  else id = page === 'watch' ? searchParams.get('v') : /^(?:embed|shorts)$/.test(page ?? '') ? segment : undefined;
  return id && /^[\w-]{11}$/.test(id) ? id : undefined;
}

function youTubeStartSeconds({ searchParams, hash }: URL): number | undefined {
  const time = searchParams.get('t') ?? searchParams.get('start') ?? new URLSearchParams(hash.slice(1)).get('t') ?? '';
  const [, hours = 0, minutes = 0, seconds = 0] = /^(?:(\d+)h)?(?:(\d+)m)?(?:(\d+)s?)?$/.exec(time) ?? [];
  return Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds) || undefined;
}
