import { useAppIntl } from '#src/i18n/use-app-intl.ts';

export const VersionLabel = () => versionLabel(useAppIntl().locale);

/** The release and the build: "v0.1.5 (b0eaec04, 11/15/2026)". */
function versionLabel(locale: string, { version, commit, builtAt } = thisBuild()): string {
  const date = new Date(builtAt);
  const day = Number.isNaN(date.getTime()) ? '' : new Intl.DateTimeFormat(locale).format(date);
  const details = [commit.slice(0, 8), day].filter(Boolean).join(', ');
  return details ? `v${version} (${details})` : `v${version}`;
}

/** The development server doesn't add a build time to the page. */
const thisBuild = () => ({
  version: __VERSION__,
  commit: __BUILD_ID__,
  builtAt: document.querySelector('meta[name="build"]')?.getAttribute('content') ?? '',
});
