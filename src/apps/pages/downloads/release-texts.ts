// What the page says of releases and their files. Names of products stay the same in every language.
import { formatByteSize } from '#src/core/media/file-names.ts';
import { isStableRelease, type AppRelease, type ReleaseAsset } from '#src/shell/updates/app-releases.ts';

interface AssetTexts {
  readonly title: string;
  readonly detail: string;
}

/** Beside the name of the platform, which need not be said again: "Linux AppImage (x86_64)" is an "AppImage". */
export function artifactTitle(label: string): AssetTexts {
  const [, named = label, detail = ''] = /^(.*?)\s*\(([^()]+)\)$/.exec(label) ?? [];
  const name = named.replace(/^(Windows|Linux|macOS|Android)(\s+|$)/, '');
  if (!name) return { title: detail || label, detail: '' };
  return { title: name.slice(0, 1).toUpperCase() + name.slice(1), detail };
}

/** Where files of all platforms stand together. */
export const fullTitle = (label: string): string => label.replace(/\s*\((x86_64|x64)\)$/, '');

export const assetDetail = ({ label, size }: ReleaseAsset): string =>
  joinDetails(artifactTitle(label).detail, formatByteSize(size));

export const joinDetails = (...details: readonly string[]): string => details.filter(Boolean).join(' · ');

export const versionText = (version: string): string => (/^\d/.test(version) ? `v${version}` : version);

/** What sets a release apart from those for everybody: its channel, or that it is still being tried. */
export const releaseBadge = (release: AppRelease, prerelease: string): string => {
  if (isStableRelease(release)) return '';
  return release.channel === 'main' ? prerelease : release.channel;
};

/** What makes an AppImage run, for a terminal. */
export function appImageCommand(filename: string): string {
  const word = /^\w[\w.+-]*$/.test(filename) ? filename : `'${filename.replaceAll("'", String.raw`'\''`)}'`;
  return `chmod +x ${word} && ./${word}`;
}
