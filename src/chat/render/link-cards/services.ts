// The services whose links have cards or players of their own, and where each of them answers. The page's security policy
// names the frames among them.
export const SERVICES = {
  bluesky: { site: 'bsky.app', api: 'https://public.api.bsky.app' },
  github: { site: 'github.com', api: 'https://api.github.com' },
  wikipedia: { site: 'wikipedia.org' },
  hackerNews: { site: 'news.ycombinator.com', api: 'https://hacker-news.firebaseio.com' },
  youtube: {
    site: 'youtube.com',
    short: 'youtu.be',
    oembed: 'https://www.youtube.com/oembed',
    frame: 'https://www.youtube-nocookie.com',
    pictures: 'https://i.ytimg.com',
  },
  spotify: { player: 'open.spotify.com', oembed: 'https://open.spotify.com/oembed' },
  streamable: { site: 'streamable.com' },
  odysee: { site: 'odysee.com' },
} as const;
