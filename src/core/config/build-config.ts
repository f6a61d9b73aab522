// The settings of a deployment. The page may define them in a global `ENV` before the app starts; most are read only
// once.
import { parseChannelId, parseCommunityId, parsePubkey, type ChannelId, type Pubkey } from '../contracts/ids.ts';
import { parseUrl } from '../urls/parse-url.ts';
import * as deployment from './deployment.ts';

export type BuildConfigKey =
  | 'APP_NAME'
  | 'OSTREL_COMMUNITY_ID'
  | 'MAIN_CHANNEL_ID'
  | 'OSTREL_APPLY'
  | 'OSTREL_INVITE_URL'
  | 'APP_ID'
  | 'PUBLIC_WEB_ORIGIN'
  | 'RELAYS'
  | 'GIT_INDEX_RELAY'
  | 'TAVRINE_AV_SERVERS'
  | 'RELEASE_APP_ID'
  | 'RELEASE_AUTHORS'
  | 'RELEASE_RELAYS'
  | 'DEFAULT_NOISE_SUPPRESSION'
  | 'DEFAULT_ECHO_CANCELLATION'
  | 'DEFAULT_AUTO_GAIN_CONTROL'
  | 'DEFAULT_RNNOISE'
  | 'SANDBOX_DOMAIN'
  | 'RELAY_GROUPS'
  | 'LINK_PREVIEW_ENDPOINT'
  | 'SITE_ICONS'
  | 'MEDIA_PROXY'
  | 'FONT_SERVICE'
  | 'REPOSITORY_VIEWER'
  | 'SUPPORT_EMAIL'
  | 'BRIDGE_PORTAL_URL'
  | 'NOSTR_PUSH2_PUBKEY'
  | 'NOSTR_PUSH2_RELAYS'
  | 'POW_DIFFICULTY'
  | 'BLOCKLIST_AUTHORS'
  | 'BLOCKLIST_RELAYS'
  | 'DISCOVER_CURATION'
  | 'DISCOVER_UNFILTERED'
  | 'NSITE_GATEWAY'
  | 'NIP85_STATS_PUBKEY'
  | 'BLOSSOM_SERVERS'
  | 'DEFAULT_AVATAR_SERVER'
  | 'KLIPY_API_KEY'
  | 'KLIPY_ORIGIN'
  | 'GIFVERSE_ORIGIN'
  | 'GAMES'
  | 'YOUTUBE_PLAYER'
  | 'BITCOIN_EXPLORERS'
  | 'DONATION_BITCOIN'
  | 'DONATION_MONERO'
  | 'LOCAL_HOSTS';

const RELEASE_APP = 'org.ostrel.app';

const BUILT_IN: { readonly [Key in BuildConfigKey]?: string } = {
  APP_NAME: 'OSTREL',
  OSTREL_COMMUNITY_ID: deployment.COMMUNITY_ID,
  MAIN_CHANNEL_ID: deployment.COMMUNITY_MAIN_CHANNEL_ID,
  OSTREL_APPLY: deployment.COMMUNITY_APPLICATION_FORM,
  APP_ID: 'app.ostrel',
  PUBLIC_WEB_ORIGIN: deployment.PUBLIC_SITE,
  RELAYS: Object.values(deployment.CODED_RELAYS).join(','),
  TAVRINE_AV_SERVERS: deployment.VOICE_BROKER,
  RELEASE_APP_ID: RELEASE_APP,
  RELEASE_RELAYS: deployment.RELEASE_EXTRA_RELAYS.join(','),
  LINK_PREVIEW_ENDPOINT: deployment.LINK_PREVIEW_TEMPLATE,
  SITE_ICONS: deployment.FAVICON_TEMPLATE,
  MEDIA_PROXY: deployment.MEDIA_PROXY_TEMPLATE,
  FONT_SERVICE: deployment.FONT_SERVICE,
  REPOSITORY_VIEWER: deployment.REPOSITORY_VIEWER,
  SUPPORT_EMAIL: deployment.SUPPORT_ADDRESS,
  BLOCKLIST_RELAYS: Object.values(deployment.CODED_RELAYS).join(','),
  DEFAULT_AVATAR_SERVER: deployment.DEFAULT_AVATAR_HOST,
  KLIPY_ORIGIN: deployment.KLIPY_ORIGIN,
  GIFVERSE_ORIGIN: deployment.GIFVERSE_ORIGIN,
  BITCOIN_EXPLORERS: deployment.BITCOIN_EXPLORERS.join(','),
};

/** The value in `ENV`, even when empty, or else the built-in default. */
export function getBuildConfig(key: BuildConfigKey): string | undefined {
  const { ENV: env } = globalThis as { ENV?: unknown };
  const value = typeof env === 'object' && env !== null ? (env as Record<string, unknown>)[key] : undefined;
  if (typeof value === 'string') return value;
  // The built-in application form only admits people to the built-in community.
  if (key === 'OSTREL_APPLY' && getBuildConfig('OSTREL_COMMUNITY_ID') !== BUILT_IN.OSTREL_COMMUNITY_ID)
    return undefined;
  return BUILT_IN[key];
}

/**
 * For settings in which an empty text means the built-in service, and "none" disables it. Returns an empty string for
 * "none".
 */
export function getBuildService(key: BuildConfigKey, builtIn: string): string {
  const value = getBuildConfig(key)?.trim() || builtIn;
  return value === 'none' ? '' : value;
}

/** The entries of a comma-separated setting. */
export function getBuildList(key: BuildConfigKey): string[] {
  const parts = (getBuildConfig(key) ?? '').split(',').map((part) => part.trim());
  return parts.filter(Boolean);
}

/** "true" or "1", "false" or "0"; anything else gives the fallback. */
export function parseBuildFlag(value: string | undefined, fallback: boolean): boolean {
  if (value === 'true' || value === '1') return true;
  if (value === 'false' || value === '0') return false;
  return fallback;
}

/** Parses comma-separated public keys and drops invalid ones. */
export function parsePubkeyCsv(text: string): Pubkey[] {
  return text.split(',').flatMap((entry) => parsePubkey(entry.trim().toLowerCase()) ?? []);
}

/** Shown to users, and the value of the "client" tag on published events. */
export const APP_NAME = getBuildConfig('APP_NAME') || 'OSTREL';
/** Identifies this app's settings among the account's events. */
export const APP_ID = getBuildConfig('APP_ID') || 'sarvik';
/** The email address for help and abuse reports; empty if there is none. */
export const SUPPORT_EMAIL = getBuildConfig('SUPPORT_EMAIL')?.trim() ?? '';

/** The encrypted community that this deployment opens; undefined when it has none. */
export const CONFIGURED_COMMUNITY_ID = parseCommunityId(getBuildConfig('OSTREL_COMMUNITY_ID'));
/** The main chat channel of that community. */
export const MAIN_CHANNEL_ID =
  parseChannelId(getBuildConfig('MAIN_CHANNEL_ID')) ?? (deployment.COMMUNITY_MAIN_CHANNEL_ID as ChannelId);
export const isConfiguredCommunity = (id: string | undefined): boolean => !!id && id === CONFIGURED_COMMUNITY_ID;

export const RELEASE_APP_ID = getBuildConfig('RELEASE_APP_ID') || RELEASE_APP;
export const RELEASE_AUTHORS = parsePubkeyCsv(getBuildConfig('RELEASE_AUTHORS') || deployment.RELEASE_AUTHOR);

/** Base URLs of the voice brokers for communities and users that name none. */
export const TAVRINE_AV_SERVERS = getBuildList('TAVRINE_AV_SERVERS');
export const DEFAULT_NOISE_SUPPRESSION = parseBuildFlag(getBuildConfig('DEFAULT_NOISE_SUPPRESSION'), true);
export const DEFAULT_ECHO_CANCELLATION = parseBuildFlag(getBuildConfig('DEFAULT_ECHO_CANCELLATION'), true);
export const DEFAULT_AUTO_GAIN_CONTROL = parseBuildFlag(getBuildConfig('DEFAULT_AUTO_GAIN_CONTROL'), false);
export const DEFAULT_RNNOISE = parseBuildFlag(getBuildConfig('DEFAULT_RNNOISE'), true);

/** Whether the pages of relay groups and workspace servers are enabled. */
export const HAS_GROUP_PAGES = parseBuildFlag(getBuildConfig('RELAY_GROUPS'), false);

/** Each mini-app runs on its own subdomain of this domain. Empty if mini-apps are disabled. */
export const SANDBOX_DOMAIN = getBuildService('SANDBOX_DOMAIN', deployment.MINI_APP_DOMAIN);

/** The preview service's URL for a web page; undefined when the deployment has disabled previews. */
export function linkPreviewUrl(pageUrl: string): string | undefined {
  const endpoint = getBuildConfig('LINK_PREVIEW_ENDPOINT');
  if (!endpoint) return undefined;
  const page = encodeURIComponent(pageUrl);
  return endpoint.includes('{url}') ? endpoint.replaceAll('{url}', page) : endpoint + page;
}

/** A page of the portal that imports servers from another service; null when the deployment has no portal. */
export function bridgePortalUrl(path = '/'): string | null {
  const base = normalizePortalUrl(getBuildConfig('BRIDGE_PORTAL_URL') ?? '');
  if (!base) return null;
  return path === '/' ? base : base + path;
}

function normalizePortalUrl(text: string): string {
  const url = parseUrl(text.trim());
  if (!url || (url.protocol !== 'https:' && url.protocol !== 'http:')) return '';
  return url.origin + url.pathname.replace(/\/+$/, '');
}
