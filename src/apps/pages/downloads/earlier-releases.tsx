import { ChevronRight, Download } from 'lucide-react';
import { useState } from 'react';
import { formatByteSize } from '#src/core/media/file-names.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Link } from '#src/shell/routes/router.tsx';
import type { AppRelease } from '#src/shell/updates/app-releases.ts';
import { useReleaseArtifacts } from '#src/shell/updates/use-app-releases.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { formatDay } from '../format-day.ts';
import { AssetRow } from './download-row.tsx';
import { PLATFORMS, platformOf } from './platforms.ts';
import { ReleaseBadge } from './release-badge.tsx';
import { fullTitle, versionText } from './release-texts.ts';

const MESSAGES = messageDescriptorMap({
  earlier: { id: 'downloadsPage.earlierReleases', defaultMessage: 'earlier releases' },
  showAll: { id: 'downloadsPage.showAll', defaultMessage: 'show all {count}' },
  showFewer: { id: 'downloadsPage.showFewer', defaultMessage: 'show fewer' },
  changelog: { id: 'downloadsPage.changelogLink', defaultMessage: 'changelog →' },
});
const EARLIER_RELEASES_PAGE = 5;

const Chevron = () => (
  <ChevronRight aria-hidden className="size-3.5 stroke-2 transition-transform in-[[open]>summary]:rotate-90" />
);

export function EarlierReleases({ releases }: { readonly releases: readonly AppRelease[] }) {
  const { formatMessage } = useAppIntl();
  const [showsAll, showAll] = useState(false);
  const count = releases.length;
  return (
    <details>
      <summary className="flex min-h-9 items-center gap-2 font-mono font-semibold lowercase touch:min-h-11">
        <Chevron />
        {formatMessage(MESSAGES.earlier)}
      </summary>
      <div className="mt-1 grid gap-1">
        {(showsAll ? releases : releases.slice(0, EARLIER_RELEASES_PAGE)).map((release) => (
          <ReleaseRow key={release.id} release={release} />
        ))}
      </div>
      <div className="mt-2 flex flex-wrap items-center gap-2 lowercase">
        {count > EARLIER_RELEASES_PAGE && (
          <Button variant="ghost" size="small" onClick={() => showAll(!showsAll)}>
            {showsAll ? formatMessage(MESSAGES.showFewer) : formatMessage(MESSAGES.showAll, { count })}
          </Button>
        )}
        <Link to="/changelog" className="ms-auto py-1 underline-offset-3 hover:underline touch:py-3">
          {formatMessage(MESSAGES.changelog)}
        </Link>
      </div>
    </details>
  );
}

function ReleaseRow({ release }: { readonly release: AppRelease }) {
  const { locale } = useAppIntl();
  // The files are only loaded once the user opens the release.
  const [wasOpened, setOpened] = useState(false);
  const { data: assets = [], isLoading } = useReleaseArtifacts(wasOpened ? release : undefined);
  // Files without a platform come last.
  const inOrder = [...PLATFORMS.map(({ os }) => os), undefined].flatMap((os) =>
    assets.filter((asset) => asset.os === os),
  );
  return (
    <details className="border-t border-line" onToggle={({ currentTarget }) => currentTarget.open && setOpened(true)}>
      <summary className="flex min-h-10 items-center gap-2 touch:min-h-11">
        <Chevron />
        <span className="num font-medium">{versionText(release.version)}</span>
        <ReleaseBadge release={release} />
        <span className="num ms-auto text-sm text-muted-foreground">
          {formatDay(new Date(release.createdAt * 1000), locale, 'short')}
        </span>
      </summary>
      <div className="grid gap-2 pt-1 pb-3 sm:grid-cols-2">
        {isLoading && [1, 2].map((key) => <Skeleton key={key} className="h-18" />)}
        {inOrder.map((asset) => {
          const Mark = platformOf(asset.os)?.Mark ?? Download;
          const [title, detail] = [fullTitle(asset.label), formatByteSize(asset.size)];
          return <AssetRow key={asset.id} {...{ asset, detail, title }} icon={<Mark className="size-6" />} />;
        })}
      </div>
    </details>
  );
}
