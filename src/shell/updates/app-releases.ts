// New versions of the app, as published on relays: an event for each release refers to an event for each of its files.
import { RELEASE_APP_ID, RELEASE_AUTHORS } from '#src/core/config/build-config.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { tagValue, tagValues } from '#src/core/nostr/tags.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { isConfiguredLocalHost } from '#src/core/urls/private-host.ts';
import { sanitizeUrl } from '#src/core/urls/sanitize-url.ts';

export const RELEASE_KIND = 30063;
export const RELEASE_FILE_KIND = 3063;

/** The maximum size of files that the Android app may load: 1 GiB. */
const MAX_UPDATE_BYTES = 2 ** 30;

export interface AppRelease {
  readonly id: string;
  readonly pubkey: string;
  /** In seconds. */
  readonly createdAt: number;
  readonly appId: string;
  readonly version: string;
  /** "main" is the stable channel. */
  readonly channel: string;
  readonly commit?: string | undefined;
  readonly notes: string;
  readonly assetIds: readonly string[];
}

export type ReleaseOs = 'linux' | 'windows' | 'macos' | 'android' | 'ios';

export interface ReleaseAsset {
  readonly id: string;
  readonly url: string;
  readonly filename: string;
  /** The file's SHA-256 hash in hex; empty if unknown. */
  readonly hash: string;
  readonly mime: string;
  /** In bytes; 0 if unknown. */
  readonly size: number;
  /** For example "linux-x86_64". */
  readonly platforms: readonly string[];
  readonly variant?: string | undefined;
  /** A readable name. */
  readonly label: string;
  readonly os?: ReleaseOs | undefined;
}

const valueOf = ({ tags }: NostrEvent, name: string): string | undefined => tagValue(tags, name);

export function parseAppRelease(event: NostrEvent): AppRelease | undefined {
  // The identifier has the form "<app>@<version>" and serves as a fallback.
  const [, namedApp, namedVersion] = /^(.+)@([^@]*)$/s.exec(valueOf(event, 'd') ?? '') ?? [];
  const appId = valueOf(event, 'i') ?? namedApp;
  const version = valueOf(event, 'version') ?? namedVersion;
  const assetIds = tagValues(event.tags, 'e').filter(isHex64);
  if (event.kind !== RELEASE_KIND || !appId || !version || assetIds.length === 0) return undefined;
  return {
    id: event.id,
    pubkey: event.pubkey,
    createdAt: event.created_at,
    appId,
    version,
    channel: valueOf(event, 'c') || 'main',
    commit: valueOf(event, 'commit'),
    notes: event.content,
    assetIds: [...new Set(assetIds)],
  };
}

export function parseReleaseAsset(event: NostrEvent): ReleaseAsset | undefined {
  const url = sanitizeUrl(valueOf(event, 'url'));
  if (event.kind !== RELEASE_FILE_KIND || !url) return undefined;
  if (!url.startsWith('https:') && !isConfiguredLocalHost(url)) return undefined;
  const filename = valueOf(event, 'filename') || lastSegment(url);
  if (!filename) return undefined;
  const size = Number(valueOf(event, 'size'));
  const platforms = tagValues(event.tags, 'f');
  const variant = valueOf(event, 'variant');
  return {
    id: event.id,
    url,
    filename,
    hash: (valueOf(event, 'x') ?? '').toLowerCase(),
    mime: valueOf(event, 'm') ?? 'application/octet-stream',
    size: Number.isFinite(size) && size > 0 ? size : 0,
    platforms,
    variant,
    label: assetLabel(filename, platforms, variant),
    os: osOfAsset(platforms[0] ?? '', filename),
  };
}

function lastSegment(url: string): string {
  try {
    return decodeURIComponent(parseUrl(url)?.pathname.split('/').at(-1) ?? '');
  } catch {
    return '';
  }
}

/** Sorts newest first. A pre-release such as "-beta" counts as older than the same version without a suffix. */
export function compareVersions(a: string, b: string): number {
  const [one, other] = [splitVersion(a), splitVersion(b)];
  for (let at = 0; at < Math.max(one.core.length, other.core.length); at++) {
    const difference = (other.core[at] ?? 0) - (one.core[at] ?? 0);
    if (difference !== 0) return difference;
  }
  if (one.tag === other.tag) return 0;
  if (!one.tag || !other.tag) return one.tag ? 1 : -1;
  return one.tag < other.tag ? 1 : -1;
}

function splitVersion(version: string): { readonly core: readonly number[]; readonly tag: string } {
  const [core = '', ...tag] = version.replace(/^v/, '').split('-');
  return { core: core.split('.').map((part) => Number.parseInt(part, 10) || 0), tag: tag.join('-') };
}

/** The latest event for each version, newest version first. */
export function newestPerVersion(releases: readonly AppRelease[]): AppRelease[] {
  const byVersion = new Map<string, AppRelease>();
  for (const release of releases) {
    const known = byVersion.get(release.version);
    if (!known || release.createdAt > known.createdAt) byVersion.set(release.version, release);
  }
  return [...byVersion.values()].toSorted((a, b) => compareVersions(a.version, b.version));
}

export const isStableRelease = ({ channel, version }: AppRelease): boolean =>
  channel === 'main' && !version.includes('-');

/** The newest stable release, or otherwise the newest of any kind. The list must be newest first. */
export const latestRelease = (releases: readonly AppRelease[]): AppRelease | undefined =>
  releases.find(isStableRelease) ?? releases[0];

const OS_BY_PLATFORM: readonly (readonly [RegExp, ReleaseOs])[] = [
  [/^linux/, 'linux'],
  [/^win/, 'windows'],
  [/^(darwin|mac)/, 'macos'],
  [/^android/, 'android'],
  [/^ios/, 'ios'],
];
const OS_BY_FILE: readonly (readonly [RegExp, ReleaseOs])[] = [
  [/\.(appimage|deb|flatpak|rpm|tar\.gz)$/, 'linux'],
  [/\.(exe|msi)$/, 'windows'],
  [/\.(dmg|pkg)$|mac|darwin|osx/, 'macos'],
  [/\.(apk|aab)$/, 'android'],
  [/\.ipa$/, 'ios'],
];

function osOfAsset(platform: string, filename: string): ReleaseOs | undefined {
  const find = (table: typeof OS_BY_FILE, text: string) => table.find(([form]) => form.test(text.toLowerCase()))?.[1];
  return find(OS_BY_PLATFORM, platform) ?? find(OS_BY_FILE, filename);
}

const PACKAGES: readonly (readonly [ending: string, name: string])[] = [
  ['.appimage', 'Linux AppImage'],
  ['.deb', 'Debian / Ubuntu package'],
  ['.flatpak', 'Flatpak bundle'],
];
const MAC_CHIPS: Readonly<Record<string, string>> = {
  x86_64: 'Intel',
  arm64: 'Apple silicon',
  aarch64: 'Apple silicon',
};

/** Not translated, because these are product names. */
export function assetLabel(filename: string, platforms: readonly string[], variant?: string): string {
  const file = filename.toLowerCase();
  const [platform = ''] = platforms;
  const chip = platform.split('-').slice(1).join('-');
  const bundle = PACKAGES.find(([ending]) => file.endsWith(ending));
  if (bundle) return `${bundle[1]} (${chip || 'x86_64'})`;
  if (file.endsWith('.exe')) {
    const form = variant === 'portable' || file.endsWith('-portable.exe') ? 'portable' : 'installer';
    return `Windows ${form} (${!chip || chip === 'x86_64' ? 'x64' : chip})`;
  }
  if (file.endsWith('.apk')) return 'Android APK';
  if (platforms.some((each) => each.startsWith('darwin'))) return chip ? `macOS (${MAC_CHIPS[chip] ?? chip})` : 'macOS';
  return filename;
}

/**
 * The file with which the Android app may update itself: from a newer stable release by an authorised publisher, with a
 * matching hash. `undefined` if there is none.
 */
export function pickAndroidUpdateAsset(
  release: AppRelease | undefined,
  assets: readonly ReleaseAsset[] | undefined,
  installed: string | undefined,
): ReleaseAsset | undefined {
  if (!release || !assets || !installed || !isStableRelease(release) || release.appId !== RELEASE_APP_ID) {
    return undefined;
  }
  const isAnnounced = RELEASE_AUTHORS.some((author) => author === release.pubkey.toLowerCase());
  if (!isAnnounced || compareVersions(release.version, installed) >= 0) return undefined;
  return assets.find((asset) => release.assetIds.includes(asset.id) && isInstallable(asset));
}

function isInstallable({ filename, hash, os, size, url }: ReleaseAsset): boolean {
  const { password, protocol, username } = parseUrl(url) ?? {};
  return (
    os === 'android' &&
    /^[\w.-]+\.apk$/i.test(filename) &&
    isHex64(hash.toLowerCase()) &&
    Number.isInteger(size) &&
    size >= 1 &&
    size <= MAX_UPDATE_BYTES &&
    protocol === 'https:' &&
    !username &&
    !password
  );
}

/** Notes can have a section per language, each after a marker. English is the fallback. */
export function releaseNotesForLocale(notes: string, locale: string): string {
  const [before = '', ...parts] = notes.split(/<!--\s*lang:(ru|en)\s*-->/);
  if (parts.length === 0) return before;
  const byLanguage = new Map<string, string>();
  for (let at = 0; at < parts.length; at += 2) {
    const [language = '', text = ''] = parts.slice(at, at + 2);
    if (!byLanguage.get(language)) byLanguage.set(language, text.trim());
  }
  const own = locale.startsWith('ru') ? 'ru' : 'en';
  return byLanguage.get(own) || byLanguage.get('en') || byLanguage.get('ru') || '';
}
