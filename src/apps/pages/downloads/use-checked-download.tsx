import { useRef, useState, type MouseEvent, type ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { saveBytesToDevice } from '#src/media/device/save-to-device.ts';
import type { ReleaseAsset } from '#src/shell/updates/app-releases.ts';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { useIsMounted } from '#src/shell/ui/use-is-mounted.ts';
import { downloadChecked, HashMismatchError } from './download-checked.ts';
import { UncheckedDialog } from './unchecked-dialog.tsx';

const MESSAGES = messageDescriptorMap({
  blocked: { id: 'downloadsPage.downloadBlocked.title', defaultMessage: 'Download blocked' },
  blockedText: {
    id: 'downloadsPage.downloadBlocked.description',
    defaultMessage: "The file didn't match the hash its release names, so it wasn't saved.",
  },
  notSaved: { id: 'downloadsPage.notSaved', defaultMessage: "{file} couldn't be saved" },
  notChecked: { id: 'downloadsPage.notChecked', defaultMessage: "{file} couldn't be downloaded" },
});

interface CheckedDownload {
  readonly onClick: (event: MouseEvent) => void;
  /** The progress while the file is being downloaded. */
  readonly percent: number | undefined;
  /** Must be rendered: it asks what to do with a file that can't be verified. */
  readonly question: ReactNode;
}

/** Makes a link to the file download and verify it. */
export function useCheckedDownload(asset: ReleaseAsset): CheckedDownload {
  const { formatMessage } = useAppIntl();
  const [percent, setPercent] = useState<number>();
  const [isAsking, setAsking] = useState(false);
  // A second click can come before the page renders again.
  const isRunning = useRef(false);
  const isOpen = useIsMounted();
  const file = asset.filename;

  const download = async () => {
    setPercent(0);
    try {
      const bytes = await downloadChecked(asset, (fraction) => setPercent(Math.floor(fraction * 100)));
      await saveBytesToDevice(file, bytes, '').catch((error: unknown) =>
        toastFailure(formatMessage(MESSAGES.notSaved, { file }), error),
      );
    } catch (error) {
      if (error instanceof HashMismatchError) {
        const [title, description] = [formatMessage(MESSAGES.blocked), formatMessage(MESSAGES.blockedText)];
        toast({ title, description, variant: 'destructive' });
      } else if (isOpen()) setAsking(true);
      else toastFailure(formatMessage(MESSAGES.notChecked, { file }), error);
    }
    setPercent(undefined);
  };
  const onClick = (event: MouseEvent) => {
    // With another button or a modifier key, the browser handles the link itself.
    if (event.button !== 0 || event.metaKey || event.ctrlKey || event.shiftKey || event.altKey) return;
    event.preventDefault();
    if (!asset.hash) return setAsking(true);
    if (isRunning.current) return;
    isRunning.current = true;
    void download().then(() => (isRunning.current = false));
  };
  return { onClick, percent, question: isAsking && <UncheckedDialog asset={asset} onClose={() => setAsking(false)} /> };
}
