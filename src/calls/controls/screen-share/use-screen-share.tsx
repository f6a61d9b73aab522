import { useState } from 'react';
import { getDesktopScreenCaptureAccess, openDesktopScreenCaptureSettings } from '#src/core/desktop/desktop-access.ts';
import { takeDroppedShareAudio } from '#src/core/media/share-audio.ts';
import { reasonOr } from '#src/core/reason-of.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { shareAudioDropMessage } from '../../sharing/capture/own-audio-texts.ts';
import { ToastAction } from '#src/shell/ui/toasts/toast-action.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useCallFeatures } from '../../context.ts';
import { useMediaRoom } from '../../rooms/room-state.ts';
import { describeScreenShareQuality, type ScreenShareQuality } from '../../sharing/quality.ts';
import { isAudioSourceError, isVideoAdoptedError } from '../../sharing/retune.ts';
import { loadScreenShareQuality, saveScreenShareQuality } from '../../sharing/stored-quality.ts';
import { isSharingScreen, shareScreen, stopSharingScreen, switchSharedScreen } from './share-screen.ts';

const MESSAGES = messageDescriptorMap({
  sharingWithoutAudio: { id: 'callControls.sharingWithoutAudio', defaultMessage: 'Sharing without audio' },
  qualityUpdated: { id: 'callControls.qualityUpdated', defaultMessage: 'Screen share quality updated' },
  audioFailedTitle: { id: 'callControls.audioFailedTitle', defaultMessage: "Couldn't share screen audio" },
  audioFailedDescription: {
    id: 'callControls.audioFailedDescription',
    defaultMessage: 'This screen or window has no audio OSTREL can capture. Share without audio instead?',
  },
  shareWithoutAudio: { id: 'callControls.shareWithoutAudio', defaultMessage: 'Share without audio' },
  qualityFailedTitle: {
    id: 'callControls.qualityFailedTitle',
    defaultMessage: "Couldn't update screen share quality",
  },
  qualityFailedDescription: {
    id: 'callControls.qualityFailedDescription',
    defaultMessage: 'The new quality could not be applied.',
  },
  switchFailedTitle: { id: 'callControls.switchFailedTitle', defaultMessage: "Couldn't switch the screen share" },
  switchHevcStopped: {
    id: 'callControls.switchHevcStopped',
    defaultMessage: 'The previous H.265 share stopped while the replacement was starting.',
  },
  switchStillActive: {
    id: 'callControls.switchStillActive',
    defaultMessage: 'Your existing share is still active. Please try again.',
  },
  permissionTitle: {
    id: 'callControls.screenPermissionTitle',
    defaultMessage: 'Screen Recording permission required',
  },
  permissionDescription: {
    id: 'callControls.screenPermissionDescription',
    defaultMessage: 'Allow OSTREL in macOS Privacy & Security, then try sharing again.',
  },
  openSettings: { id: 'callControls.openScreenSettings', defaultMessage: 'Open Screen Recording settings' },
});

export interface ScreenShare {
  /** A requested change is in progress. */
  readonly busy: boolean;
  readonly apply: (quality: ScreenShareQuality) => Promise<void>;
  readonly change: () => Promise<void>;
  readonly stop: () => Promise<void>;
}

/** The actions for the user's shared screen. Failures are shown to the user. */
export function useScreenShare(): ScreenShare {
  const { localParticipant: participant } = useMediaRoom();
  const { hevcScreenShare: hevc } = useCallFeatures();
  const [busy, setBusy] = useState(false);
  const sharer = { participant, hevc };

  const run = async (action: () => Promise<void>) => {
    if (busy) return;
    setBusy(true);
    await action();
    setBusy(false);
  };

  const apply = (quality: ScreenShareQuality, rememberAs = quality) =>
    run(async () => {
      const wasSharing = isSharingScreen(sharer);
      try {
        await shareScreen(sharer, quality);
        saveScreenShareQuality(rememberAs);
        if (!toastDroppedAudio() && wasSharing) {
          toast({ title: translate(MESSAGES.qualityUpdated), description: describeScreenShareQuality(quality) });
        }
      } catch (error) {
        takeDroppedShareAudio();
        if (toastMissingPermission(error)) return;
        console.warn('failed to update screen share quality', error);
        if (quality.captureAudio && isAudioSourceError(error)) {
          // The stored choice to share sound isn't changed.
          offerSilentShare(() => void apply({ ...quality, captureAudio: false }, rememberAs));
        } else {
          toast({
            title: translate(MESSAGES.qualityFailedTitle),
            description: reasonOr(error, translate(MESSAGES.qualityFailedDescription)),
            variant: 'destructive',
          });
        }
      }
    });

  const change = () =>
    run(async () => {
      const wasShell = hevc?.active === true;
      try {
        await switchSharedScreen(sharer, loadScreenShareQuality());
        toastDroppedAudio();
      } catch (error) {
        takeDroppedShareAudio();
        if (toastMissingPermission(error)) return;
        console.warn('failed to switch screen share', error);
        const isGone = wasShell || isVideoAdoptedError(error);
        toast({
          title: translate(MESSAGES.switchFailedTitle),
          description: isGone
            ? reasonOr(error, translate(MESSAGES.switchHevcStopped))
            : translate(MESSAGES.switchStillActive),
          variant: 'destructive',
        });
      }
    });

  return { busy, apply, change, stop: () => stopSharingScreen(sharer) };
}

function toastDroppedAudio(): boolean {
  const drop = takeDroppedShareAudio();
  if (drop) toast({ title: translate(MESSAGES.sharingWithoutAudio), description: shareAudioDropMessage(drop) });
  return drop !== undefined;
}

const offerSilentShare = (share: () => void) =>
  toast({
    title: translate(MESSAGES.audioFailedTitle),
    description: translate(MESSAGES.audioFailedDescription),
    variant: 'destructive',
    action: (
      <ToastAction altText={translate(MESSAGES.shareWithoutAudio)} onClick={share}>
        {translate(MESSAGES.shareWithoutAudio)}
      </ToastAction>
    ),
  });

/** Returns true if the capture wasn't permitted. If the user has only closed the picker, no message is shown. */
function toastMissingPermission(error: unknown): boolean {
  if (!(error instanceof Error) || error.name !== 'NotAllowedError') return false;
  console.info('screen capture was not permitted');
  void getDesktopScreenCaptureAccess().then((access) => {
    if (access !== 'denied' && access !== 'restricted') return;
    toast({
      title: translate(MESSAGES.permissionTitle),
      description: translate(MESSAGES.permissionDescription),
      variant: 'destructive',
      action: (
        <ToastAction altText={translate(MESSAGES.openSettings)} onClick={() => void openDesktopScreenCaptureSettings()}>
          {translate(COMMON_MESSAGES.settings)}
        </ToastAction>
      ),
    });
  });
  return true;
}
