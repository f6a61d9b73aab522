// Everything built in that is specific to this deployment: hosts, keys, relays and ids. Another deployment edits this
// file, or sets the page's global `ENV` for the values that build-config.ts reads from it.

export const PUBLIC_SITE = 'https://ostrel.example';
export const SUPPORT_ADDRESS = 'support@ostrel.example';
export const SOURCE_REPOSITORY = 'https://git.ostrel.example/ostrel';
/** An article on how to run a deployment of one's own. */
export const SELF_HOSTING_ARTICLE = 'https://articles.example/host-your-own-ostrel';

/** The encrypted community that the app opens, its main chat channel, and the address of its application form. */
export const COMMUNITY_ID = 'eebdb1c6e3df117083da66a92d39ca9b9713c9f7ab38d6c492ea50a5df820025';
export const COMMUNITY_MAIN_CHANNEL_ID = '4b43ce2f130f06c2055389e73d0e983e2853eae29eac8b188168acc3acab25de';
export const COMMUNITY_APPLICATION_FORM =
  'naddr1qvzqqqr40cpzqeh98d0leg8f76x64rgg4yndxq2ttsa0gww20rlc6swqwuhf3q72qyw8wumn8ghj7un9d3shjtf39ehhxarjv4kzuetcv9khqmr9qyw8wumn8ghj7un9d3shjtfj9ehhxarjv4kzuetcv9khqmr9qqfkzurs9ehhxarjv4kzuctswpk8jtnkxyx6yyr3';

/**
 * Invite links refer to relays by these codes. Changing a relay's code would break links already sent, so all builds of
 * a deployment use the same four.
 */
export const CODED_RELAYS = {
  1: 'wss://relay-1.ostrel.example',
  2: 'wss://relay-2.ostrel.example',
  3: 'wss://relay-3.ostrel.example',
  4: 'wss://relay-4.ostrel.example',
} as const;

/** Used only when a deployment configures no relays of its own. */
export const BROADCAST_RELAY = 'wss://broadcast.nostr-relays.example';
export const DIRECT_MESSAGE_RELAYS = ['wss://inbox-1.nostr-relays.example', 'wss://inbox-2.nostr-relays.example'];
export const PROFILE_RELAYS = [
  'wss://profiles-1.nostr-relays.example',
  'wss://profiles-2.nostr-relays.example',
  'wss://profiles-3.nostr-relays.example',
];
export const GIT_INDEX = 'wss://git-index.nostr-relays.example';

/** Where new releases are announced, besides the deployment's own relays, and who may announce them. */
export const RELEASE_EXTRA_RELAYS = [
  'wss://releases-1.nostr-relays.example',
  'wss://releases-2.nostr-relays.example',
  'wss://releases-3.nostr-relays.example',
];
export const RELEASE_AUTHOR = '4003603427826233cf5f7df79703f95daf7b23247852c3a6c30b50d9ba4a9c3a';
export const PACKAGE_HOST = 'packages.ostrel.example';
/** Linux package repositories: the commands that add the repository, and the one that installs the app. */
export const LINUX_REPOSITORIES: readonly {
  readonly label: string;
  readonly setup: readonly string[];
  readonly install: string;
}[] = [];
/** The app's pages in Android app stores, with the URL of the badge to show. */
export const ANDROID_STORES: readonly { readonly url: string; readonly icon: string; readonly label: string }[] = [];

export const BLOCKLIST_AUTHOR = '5d3000eadef979b92c7d848b5d36dfac4455b68b80c73cbd7a20850650f8fa57';
/** The accounts they follow are the directory's default selection. The order is fixed. */
export const DIRECTORY_CURATORS = [
  '086a98b4197747fcd0905cf217fac9d99052271842e9751bc84c169351ec36e2',
  '79139d1047562f594c812bc987e91d77689e4b84697f9678b8b278a4db660548',
  '5ef8f80884b4a399b20c9d9d0d1822a3b97c221f54140ffdc31552875d46f98b',
  '4e479102dc31868dd5d9a7bb818bcf3ef9f90b88200d77bd113d6e202440f1de',
];
export const STATS_PROVIDER = '317bb5e1ac8f13908d05a2ec237276c6ea7896de5601bd51e0d09c28e73837f8';
export const PUSH_SERVICE = '46f1a0f1fdfd36d0fa35d5fea86c918179b2f42a5811dacde820f09304e6cbe0';

export const VOICE_BROKER = 'https://voice.ostrel.example';
/** Each mini-app runs on a subdomain of its own, so that no two share an origin. */
export const MINI_APP_DOMAIN = 'apps-sandbox.example';
export const LINK_PREVIEW_TEMPLATE = 'https://previews.ostrel.example/preview?url={url}';
export const FAVICON_TEMPLATE = 'https://icons.ostrel.example/icon/{hostname}';
/** GIF search: the first service if the deployment has an API key for it, else the second. */
export const KLIPY_ORIGIN = 'https://gif-search.example';
export const GIFVERSE_ORIGIN = 'https://gifs-1.media-hosts.example';
export const SITE_GATEWAY = 'sites.ostrel.example';
export const FONT_SERVICE = 'https://fonts.ostrel.example';
export const REPOSITORY_VIEWER = 'https://git-viewer.example';

export const MEDIA_SERVERS = [
  'https://media-1.ostrel.example',
  'https://media-2.ostrel.example',
  'https://media-3.media-servers.example',
  'https://media-4.media-servers.example',
];
export const MEDIA_PROXY_TEMPLATE = 'https://media-proxy.ostrel.example/?url={href}';
export const DEFAULT_AVATAR_HOST = 'https://media-1.ostrel.example';
/** Images on these hosts load without asking, whoever posted them. */
export const COMMON_MEDIA_HOSTS = [
  'media-1.ostrel.example',
  'media-2.ostrel.example',
  'media-3.media-servers.example',
  'media-4.media-servers.example',
  'images-1.media-hosts.example',
  'images-2.media-hosts.example',
  'videos-1.media-hosts.example',
  'gifs-1.media-hosts.example',
];

/** Hosts whose videos are animated GIFs: they loop without sound. */
export const GIF_HOSTS = ['gifs-1.media-hosts.example', 'gifs-2.media-hosts.example'];

/** Esplora APIs, tried in this order. */
export const BITCOIN_EXPLORERS = [
  'https://explorer-1.bitcoin-explorers.example/api',
  'https://explorer-2.bitcoin-explorers.example/api',
  'https://explorer-3.bitcoin-explorers.example/api',
];
