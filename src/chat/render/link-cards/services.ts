// The services whose links have their own cards or players, with their URLs. The page's content security policy allows
// the frames among them.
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
  twitter: {
    sites: [
      'twitter.com',
      'x.com',
      'nitter.net',
      'fxtwitter.com',
      'vxtwitter.com',
      'fixupx.com',
      'fixvx.com',
    ] as readonly string[],
    frame: 'https://platform.twitter.com',
  },
  instagram: {
    sites: [
      'instagram.com',
      'instagr.am',
      'ddinstagram.com',
      'kkinstagram.com',
      'eeinstagram.com',
    ] as readonly string[],
    frame: 'https://www.instagram.com',
  },
  giphy: { site: 'giphy.com', media: 'https://media.giphy.com' },
  tenor: { site: 'tenor.com', media: 'https://media.tenor.com' },
  scryfall: { api: 'https://api.scryfall.com' },
} as const;
