import { useQuery } from '@tanstack/react-query';
import { SOURCE_REPOSITORY } from '#src/core/config/deployment.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { fetchChangelog, type ChangelogRelease } from '#src/shell/updates/changelog.ts';
import { DetailPage } from '#src/shell/ui/panes/detail-page.tsx';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { formatDay } from '../format-day.ts';
import { ReleaseNotes } from './release-notes.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'changelogPage.title', defaultMessage: 'Changelog' },
  failed: { id: 'changelogPage.loadFailed', defaultMessage: 'Failed to load changelog.' },
  empty: { id: 'changelogPage.empty', defaultMessage: 'No releases yet.' },
  past: { id: 'changelogPage.pastReleases', defaultMessage: 'Past releases' },
});

export function ChangelogPage() {
  const { formatMessage, locale } = useAppIntl();
  const { data: releases, isError } = useQuery({
    queryKey: ['changelog', locale],
    queryFn: ({ signal }) => fetchChangelog(locale, signal),
    // The app caches the file, so it can be read offline.
    networkMode: 'always',
    retry: false,
  });
  const [latest, ...past] = releases ?? [];
  return (
    <DetailPage title={formatMessage(MESSAGES.title)}>
      {latest ? (
        <>
          <article className="grid gap-5 py-6 text-base">
            <header className="grid justify-items-center gap-1">
              <ReleaseLink release={latest} part="version" className="text-3xl font-bold" />
              <ReleaseLink release={latest} part="date" className="text-sm text-muted-foreground" />
            </header>
            <ReleaseNotes release={latest} />
          </article>
          {past.length > 0 && (
            <h2 className="caps flex items-center gap-3 before:h-px before:flex-1 before:bg-line after:h-px after:flex-1 after:bg-line">
              {formatMessage(MESSAGES.past)}
            </h2>
          )}
          {past.map((release) => (
            <article key={release.version} className="grid gap-3 rounded-lg border border-line p-4">
              <header className="flex flex-wrap items-baseline justify-between gap-x-3">
                <ReleaseLink release={release} part="version" className="font-semibold" />
                <ReleaseLink release={release} part="date" className="text-sm text-muted-foreground" />
              </header>
              <ReleaseNotes release={release} />
            </article>
          ))}
        </>
      ) : releases || isError ? (
        <p role={isError ? 'alert' : undefined} className="py-12 text-center text-muted-foreground">
          {formatMessage(isError ? MESSAGES.failed : MESSAGES.empty)}
        </p>
      ) : (
        [1, 2].map((card) => <ChangelogSkeleton key={card} />)
      )}
    </DetailPage>
  );
}

interface ReleaseLinkProps {
  readonly release: ChangelogRelease;
  readonly part: 'date' | 'version';
  readonly className: string;
}

function ReleaseLink({ className, part, release: { date, version } }: ReleaseLinkProps) {
  const { locale } = useAppIntl();
  const day = () => formatDay(new Date(`${date}T00:00:00`), locale, 'long') || date;
  return (
    <a
      href={SOURCE_REPOSITORY}
      target="_blank"
      rel="noopener noreferrer"
      className={`num underline-offset-3 hover:underline ${className}`}
    >
      {part === 'date' ? day() : `v${version}`}
    </a>
  );
}

const ChangelogSkeleton = () => (
  <div className="grid gap-3 rounded-lg border border-line p-4">
    <div className="flex gap-2">
      <Skeleton className="size-5" />
      <Skeleton className="h-5 w-16" />
      <Skeleton className="ms-auto size-5" />
      <Skeleton className="h-5 w-24" />
    </div>
    {['w-full', 'w-5/6', 'w-full', 'w-2/3'].map((width, at) => (
      <Skeleton key={at} className={`h-4 ${width}`} />
    ))}
  </div>
);
