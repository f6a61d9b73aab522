import { ArrowLeft, PackageSearch, RefreshCw } from 'lucide-react';
import { useId, useRef, useState } from 'react';
import { APP_NAME } from '#src/core/config/build-config.ts';
import { formatByteSize } from '#src/core/media/file-names.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { scrollBehaviorForMotion } from '#src/shell/gestures/reduced-effects.ts';
import { useSwipeRailLayout } from '#src/shell/gestures/use-swipe-rail-layout.ts';
import { useBackOrHome } from '#src/shell/routes/navigation.ts';
import { Link } from '#src/shell/routes/router.tsx';
import { latestRelease, type AppRelease, type ReleaseAsset, type ReleaseOs } from '#src/shell/updates/app-releases.ts';
import { useAppReleases, useReleaseArtifacts } from '#src/shell/updates/use-app-releases.ts';
import { BrandAnimationStyles } from '#src/shell/ui/brand/brand-animation-styles.tsx';
import { Caret } from '#src/shell/ui/brand/brand-mark.tsx';
import { SarvikCrest } from '#src/shell/ui/brand/crest.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { takeLostFocus } from '#src/shell/ui/focus/focus-return.ts';
import { Button, buttonClass } from '#src/shell/ui/inputs/button.tsx';
import { usePageTitle } from '#src/shell/ui/panes/page-title.ts';
import { RailSlot } from '#src/shell/ui/panes/rail-slot.tsx';
import { ScrollArea } from '#src/shell/ui/panes/scroll-area.tsx';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { detectPlatform } from './detect-platform.ts';
import { AssetRow } from './download-row.tsx';
import { EarlierReleases } from './earlier-releases.tsx';
import { PlatformPanel } from './platform-panel.tsx';
import { PlatformPicker } from './platform-picker.tsx';
import { platformOf } from './platforms.ts';
import { PRERELEASE } from './release-badge.tsx';
import { artifactTitle, joinDetails, releaseBadge, versionText } from './release-texts.ts';
import { ScrollCue } from './scroll-cue.tsx';
import { SwellBackdrop } from './swell/swell-backdrop.tsx';
import { WebAppRow } from './web-app-row.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'downloadsPage.title', defaultMessage: 'get {app}' },
  tagline: { id: 'downloadsPage.tagline', defaultMessage: 'Desktop, phone or browser.' },
  downloadFor: { id: 'downloadsPage.downloadFor', defaultMessage: 'Download for {platform}' },
  otherPlatforms: { id: 'downloadsPage.otherPlatforms', defaultMessage: 'Other platforms' },
  allPlatforms: { id: 'downloadsPage.allPlatforms', defaultMessage: 'All platforms' },
  noReleases: { id: 'downloadsPage.noReleases', defaultMessage: 'no releases found' },
  noReleasesText: {
    id: 'downloadsPage.noReleasesDescription',
    defaultMessage: "The relays that carry {app}'s releases didn't answer. This is almost always a connection problem.",
  },
  signOff: { id: 'downloadsPage.signOff', defaultMessage: 'anchors aweigh' },
  returnHome: { id: 'downloadsPage.returnHome', defaultMessage: 'Return home' },
});

/** The app's builds for all platforms, as announced by its developers. */
export function DownloadsPage() {
  const { formatMessage } = useAppIntl();
  const swipes = useSwipeRailLayout();
  const back = useBackOrHome();
  const titleId = useId();
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const platforms = useRef<HTMLElement>(null);
  const [detected] = useState(() => detectPlatform(navigator.userAgent, navigator.maxTouchPoints));
  const [os, choose] = useState<ReleaseOs>(detected ?? 'linux');

  const releases = useAppReleases();
  const latest = latestRelease(releases.data ?? []);
  const files = useReleaseArtifacts(latest);
  // During a retry, the page keeps its text and shows that it is trying.
  const isLoading = (releases.isLoading && releases.errorUpdateCount === 0) || files.isLoading;
  const assets = files.data ?? [];
  const build = assets.find((asset) => asset.os === detected);
  const earlier = releases.data?.filter((release) => release !== latest) ?? [];

  const title = formatMessage(MESSAGES.title, { app: APP_NAME.toLowerCase() });
  usePageTitle(title);
  return (
    <>
      {swipes && <RailSlot />}
      <main className="relative flex h-full min-w-0 flex-1 flex-col bg-background pt-[env(safe-area-inset-top)]">
        <BrandAnimationStyles />
        <SwellBackdrop scroller={scroller} />
        <ScrollArea ref={setScroller} aria-labelledby={titleId} className="relative min-h-0 flex-1 px-3 sm:px-4">
          <Button variant="ghost" icon={<ArrowLeft />} className="absolute start-2 top-2" onClick={back}>
            {formatMessage(COMMON_MESSAGES.back)}
          </Button>
          <section className="mx-auto grid min-h-[88svh] max-w-sm content-center justify-items-center gap-3 py-16 text-center">
            <SarvikCrest size={130} className="mb-4" />
            <h1
              id={titleId}
              ref={takeLostFocus}
              tabIndex={-1}
              className="font-mono text-3xl font-semibold tracking-tight lowercase"
            >
              {title}
            </h1>
            <p className="mb-4 text-base text-muted-foreground">{formatMessage(MESSAGES.tagline)}</p>
            {build && latest ? (
              <BuildButton asset={build} release={latest} />
            ) : detected === 'ios' ? (
              <WebAppRow isLarge />
            ) : (
              isLoading && <Skeleton className="h-20 w-full" />
            )}
            <ScrollCue
              onPress={() => platforms.current?.scrollIntoView({ behavior: scrollBehaviorForMotion(), block: 'start' })}
            >
              {formatMessage(build || detected === 'ios' ? MESSAGES.otherPlatforms : MESSAGES.allPlatforms)}
            </ScrollCue>
          </section>
          <section
            ref={platforms}
            className="cut-lg frame mx-auto grid max-w-2xl scroll-mt-4 grid-cols-1 gap-3 bg-chrome/90 p-3 sm:p-5"
          >
            <PlatformPicker value={os} onChange={choose} />
            {isLoading ? (
              [1, 2].map((key) => <Skeleton key={key} className="h-18" />)
            ) : latest ? (
              <PlatformPanel key={os} os={os} assets={assets.filter((asset) => asset.os === os)} />
            ) : (
              <NoReleases isTrying={releases.isFetching} onRetry={() => void releases.refetch()} />
            )}
            {!isLoading && earlier.length > 0 && <EarlierReleases releases={earlier} />}
          </section>
          <section className="grid min-h-[40svh] content-center justify-items-center gap-6 py-12">
            <p className="bg-background px-2 font-mono text-base">
              <span className="text-accent2">$ </span>
              {formatMessage(MESSAGES.signOff)}
              <Caret />
            </p>
            <Link to="/" className={cn(buttonClass({ size: 'large' }), 'bg-secondary hover:bg-muted')}>
              {formatMessage(MESSAGES.returnHome)}
            </Link>
          </section>
        </ScrollArea>
        <div
          aria-hidden
          className="pointer-events-none absolute inset-x-0 bottom-0 h-16 bg-linear-to-t from-background to-transparent"
        />
      </main>
    </>
  );
}

interface BuildButtonProps {
  readonly asset: ReleaseAsset;
  readonly release: AppRelease;
}

/** The build that this device most likely needs. */
function BuildButton({ asset, release }: BuildButtonProps) {
  const { formatMessage } = useAppIntl();
  const platform = platformOf(asset.os);
  const version = `${versionText(release.version)} ${releaseBadge(release, formatMessage(PRERELEASE))}`.trim();
  return (
    platform && (
      <AssetRow
        asset={asset}
        icon={<platform.Mark className="size-8" />}
        title={formatMessage(MESSAGES.downloadFor, { platform: platform.name })}
        detail={joinDetails(artifactTitle(asset.label).title, version, formatByteSize(asset.size))}
        isPrimary
        isLarge
      />
    )
  );
}

interface NoReleasesProps {
  readonly isTrying: boolean;
  readonly onRetry: () => void;
}

function NoReleases({ isTrying, onRetry }: NoReleasesProps) {
  const { formatMessage } = useAppIntl();
  return (
    <div className="grid justify-items-center gap-2 py-6 text-center">
      <PackageSearch aria-hidden className="size-6 text-muted-foreground" />
      <h2 className="chrome-title">{formatMessage(MESSAGES.noReleases)}</h2>
      <p className="max-w-96 text-balance text-muted-foreground">
        {formatMessage(MESSAGES.noReleasesText, { app: APP_NAME })}
      </p>
      <Button
        className="mt-2"
        disabled={isTrying}
        icon={<RefreshCw className={cn('size-4', isTrying && 'animate-spin')} />}
        onClick={onRetry}
      >
        {formatMessage(COMMON_MESSAGES.tryAgain)}
      </Button>
    </div>
  );
}
