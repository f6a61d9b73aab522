// Texts about releases and their files. Product names are the same in every language.
import { formatByteSize } from '#src/core/media/file-names.ts';
import { isStableRelease, type AppRelease, type ReleaseAsset } from '#src/shell/updates/app-releases.ts';

interface AssetTexts {
  readonly title: string;
  readonly detail: string;
}

/** For use next to the platform's name, which is left out: "Linux AppImage (x86_64)" becomes "AppImage". */
export function artifactTitle(label: string): AssetTexts {
  const [, named = label, detail = ''] = /^(.*?)\s*\(([^()]+)\)$/.exec(label) ?? [];
  const name = named.replace(/^(Windows|Linux|macOS|Android)(\s+|$)/, '');
  if (!name) return { title: detail || label, detail: '' };
  return { title: name.slice(0, 1).toUpperCase() + name.slice(1), detail };
}

/** For lists that contain files for all platforms. */
export const fullTitle = (label: string): string => label.replace(/\s*\((x86_64|x64)\)$/, '');

export const assetDetail = ({ label, size }: ReleaseAsset): string =>
  joinDetails(artifactTitle(label).detail, formatByteSize(size));

export const joinDetails = (...details: readonly string[]): string => details.filter(Boolean).join(' · ');

export const versionText = (version: string): string => (/^\d/.test(version) ? `v${version}` : version);

/** Marks releases that aren't meant for everyone, with their channel or as a prerelease. */
export const releaseBadge = (release: AppRelease, prerelease: string): string => {
  if (isStableRelease(release)) return '';
  return release.channel === 'main' ? prerelease : release.channel;
};

/** The terminal command that runs an AppImage. */
export function appImageCommand(filename: string): string {
  const word = /^\w[\w.+-]*$/.test(filename) ? filename : `'${filename.replaceAll("'", String.raw`'\''`)}'`;
  return `chmod +x ${word} && ./${word}`;
}
