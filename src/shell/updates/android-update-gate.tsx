import { Download } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { getInstalledAppVersion } from '#src/core/native/app-links.ts';
import {
  installLoadedUpdate,
  installUpdate,
  isAndroidUpdateAvailable,
  onUpdateProgress,
  type InstallStep,
} from '#src/core/native/app-update.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '../ui/inputs/button.tsx';
import { ChromeDialogContent, ChromeDialogFooter, ChromeDialogHeader, Dialog } from '../ui/overlays/dialog.tsx';
import { ErrorLine } from '../ui/status/error-line.tsx';
import { ProgressStatusBar } from '../ui/status/progress-status-bar.tsx';
import { ToastAction } from '../ui/toasts/toast-action.tsx';
import { toast } from '../ui/toasts/toast.ts';
import {
  isStableRelease,
  pickAndroidUpdateAsset,
  releaseNotesForLocale,
  type AppRelease,
  type ReleaseAsset,
} from './app-releases.ts';
import { useAppReleases, useReleaseArtifacts } from './use-app-releases.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'androidUpdate.title', defaultMessage: 'OSTREL update available' },
  toastDescription: { id: 'androidUpdate.toastDescription', defaultMessage: 'Version {version} is ready to install.' },
  review: { id: 'androidUpdate.review', defaultMessage: 'Update' },
  reviewAlt: { id: 'androidUpdate.reviewAlt', defaultMessage: 'Review Android update' },
  version: { id: 'androidUpdate.version', defaultMessage: 'Update to {version}' },
  systemConfirm: {
    id: 'androidUpdate.systemConfirm',
    defaultMessage: 'Android will ask you to confirm installation.',
  },
  whatsNew: { id: 'androidUpdate.whatsNew', defaultMessage: "What's new" },
  noNotes: { id: 'androidUpdate.noNotes', defaultMessage: 'Release notes are not available.' },
  downloading: { id: 'androidUpdate.downloading', defaultMessage: 'Downloading… {percent}%' },
  permission: {
    id: 'androidUpdate.permission',
    defaultMessage: 'Allow OSTREL to install apps in Android settings, then tap Continue.',
  },
  installer: {
    id: 'androidUpdate.installer',
    defaultMessage: 'The Android installer is open. Confirm the update there.',
  },
  failed: { id: 'androidUpdate.failed', defaultMessage: 'Update failed: {error}' },
  later: { id: 'androidUpdate.later', defaultMessage: 'Later' },
  continue: { id: 'androidUpdate.continue', defaultMessage: 'Continue' },
  install: { id: 'androidUpdate.install', defaultMessage: 'Install' },
});

/** The Android app offers its own updates, because no app store does. */
export const AndroidUpdateGate = () => isAndroidUpdateAvailable() && <AndroidUpdatePrompt />;

function AndroidUpdatePrompt() {
  const { formatMessage } = useAppIntl();
  const release = useAppReleases().data?.find(isStableRelease);
  const { data: assets } = useReleaseArtifacts(release);
  const [installed, setInstalled] = useState<string>();
  const [isOpen, setOpen] = useState(false);
  useEffect(() => {
    getInstalledAppVersion().then(setInstalled, () => {}); // Without the installed version, no update can be offered.
  }, []);
  const asset = pickAndroidUpdateAsset(release, assets, installed);
  const announced = asset && release?.id;
  const announce = useEffectEvent(() => {
    const notice = toast({
      title: formatMessage(MESSAGES.title),
      description: formatMessage(MESSAGES.toastDescription, { version: release?.version ?? '' }),
      duration: Infinity,
      action: (
        <ToastAction altText={formatMessage(MESSAGES.reviewAlt)} onClick={() => setOpen(true)}>
          {formatMessage(MESSAGES.review)}
        </ToastAction>
      ),
    });
    return () => notice.dismiss();
  });
  useEffect(() => (announced ? announce() : undefined), [announced]);
  return (
    release &&
    asset && (
      <UpdateDialog key={release.id} release={release} asset={asset} isOpen={isOpen} onClose={() => setOpen(false)} />
    )
  );
}

type Phase =
  | { readonly name: 'idle' | InstallStep }
  | { readonly name: 'downloading'; readonly percent: number }
  | { readonly name: 'failed'; readonly error: string };

interface UpdateDialogProps {
  readonly release: AppRelease;
  readonly asset: ReleaseAsset;
  readonly isOpen: boolean;
  readonly onClose: () => void;
}

function UpdateDialog({ asset, isOpen, onClose, release }: UpdateDialogProps) {
  const { formatMessage, locale } = useAppIntl();
  const [phase, setPhase] = useState<Phase>({ name: 'idle' });
  const isDownloading = phase.name === 'downloading';
  const follow = (step: Promise<InstallStep>) =>
    step.then(
      (name) => setPhase({ name }),
      (error: unknown) => setPhase({ name: 'failed', error: error instanceof Error ? error.message : String(error) }),
    );
  const install = async () => {
    setPhase({ name: 'downloading', percent: 0 });
    const stop = onUpdateProgress((received, total) => {
      if (total > 0) setPhase({ name: 'downloading', percent: Math.min(100, Math.round((received * 100) / total)) });
    });
    const { filename, hash: sha256, size: sizeBytes, url } = asset;
    const step = installUpdate({ url, sha256, filename, sizeBytes });
    await step.then(stop, stop);
    await follow(step);
  };
  const notes = plainNotes(releaseNotesForLocale(release.notes, locale));
  return (
    <Dialog open={isOpen} onOpenChange={(open) => !open && !isDownloading && onClose()}>
      <ChromeDialogContent title={formatMessage(MESSAGES.title)} hideClose={isDownloading}>
        <ChromeDialogHeader
          icon={<Download />}
          title={formatMessage(MESSAGES.version, { version: release.version })}
          description={formatMessage(MESSAGES.systemConfirm)}
        />
        <section className="cut frame max-h-48 overflow-y-auto p-3">
          <h3 className="mb-1 font-semibold">{formatMessage(MESSAGES.whatsNew)}</h3>
          <p className="whitespace-pre-line text-muted-foreground">{notes || formatMessage(MESSAGES.noNotes)}</p>
        </section>
        <PhaseLine phase={phase} />
        <ChromeDialogFooter>
          <Button disabled={isDownloading} onClick={onClose}>
            {formatMessage(MESSAGES.later)}
          </Button>
          {phase.name === 'permission' ? (
            <Button variant="primary" onClick={() => void follow(installLoadedUpdate(asset.hash))}>
              {formatMessage(MESSAGES.continue)}
            </Button>
          ) : (
            phase.name !== 'installer' && (
              <Button variant="primary" disabled={isDownloading} onClick={() => void install()}>
                {formatMessage(MESSAGES.install)}
              </Button>
            )
          )}
        </ChromeDialogFooter>
      </ChromeDialogContent>
    </Dialog>
  );
}

function PhaseLine({ phase }: { readonly phase: Phase }) {
  const { formatMessage } = useAppIntl();
  switch (phase.name) {
    case 'idle':
      return null;
    case 'downloading': {
      const { percent } = phase;
      return <ProgressStatusBar label={formatMessage(MESSAGES.downloading, { percent })} done={percent} total={100} />;
    }
    case 'failed':
      return <ErrorLine>{formatMessage(MESSAGES.failed, { error: phase.error })}</ErrorLine>;
    case 'permission':
    case 'installer':
      return <p role="status">{formatMessage(MESSAGES[phase.name])}</p>;
  }
}

/** Removes the notes' simple markdown, which isn't rendered here. */
const plainNotes = (notes: string): string =>
  notes
    .trim()
    .split('\n')
    .map((line) =>
      line
        .replace(/^#{1,6}\s*/, '')
        .replace(/^\s*[-*]\s+/, '• ')
        .replaceAll('**', ''),
    )
    .join('\n');
