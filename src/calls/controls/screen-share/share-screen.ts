// Starts, changes and stops the user's shared screen, whether the browser or the desktop shell encodes it.
import { type LocalParticipant, Track } from 'livekit-client';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { prepareDisplayCapture } from '../../sharing/capture/display-capture.ts';
import type { HevcScreenShareControl } from '../../sharing/hevc-types.ts';
import {
  screenShareCaptureOptions,
  screenShareDisplayMediaConstraints,
  screenSharePublishOptions,
} from '../../sharing/publish-options.ts';
import { sanitizeScreenShareQuality, type ScreenShareQuality } from '../../sharing/quality.ts';
import { retuneScreenShare, switchScreenShareSource } from '../../sharing/retune.ts';

const MESSAGES = messageDescriptorMap({
  hevcUnavailable: { id: 'callControls.hevcUnavailable', defaultMessage: 'The Linux H.265 encoder is unavailable.' },
  hevcRetireFailed: {
    id: 'callControls.hevcRetireFailed',
    defaultMessage:
      'The H.265 sender started, but the previous share could not be retired. The previous share remains active: {error}',
  },
});

export interface ScreenSharer {
  readonly participant: LocalParticipant;
  readonly hevc: HevcScreenShareControl | undefined;
}

export const isSharingScreen = ({ participant, hevc }: ScreenSharer): boolean =>
  participant.isScreenShareEnabled || hevc?.active === true;

/** Starts sharing, or changes the quality of the current share. */
export async function shareScreen(sharer: ScreenSharer, wanted: ScreenShareQuality): Promise<void> {
  prepareDisplayCapture();
  const { participant, hevc } = sharer;
  const quality = sanitizeScreenShareQuality(wanted);
  if (quality.codec === 'h265' && hevc?.capability?.available) {
    return shareWithShell(sharer, { ...quality, delivery: 'full' });
  }
  if (participant.isScreenShareEnabled && !hevc?.active) return retuneScreenShare(participant, quality);
  await participant.setScreenShareEnabled(true, screenShareCaptureOptions(quality), screenSharePublishOptions(quality));
  if (hevc?.active) await hevc.stop();
}

async function shareWithShell({ participant, hevc }: ScreenSharer, quality: ScreenShareQuality): Promise<void> {
  if (!participant.isScreenShareEnabled) return startShell(hevc, quality);
  // Collected before the shell starts: stopping a share through the client would also end the shell's new audio track.
  const former = [Track.Source.ScreenShare, Track.Source.ScreenShareAudio].flatMap(
    (source) => participant.getTrackPublication(source)?.track ?? [],
  );
  await startShell(hevc, quality);
  try {
    await Promise.all(former.map((track) => participant.unpublishTrack(track)));
  } catch (error) {
    await hevc?.stop().catch((failure: unknown) => console.warn('failed to stop H.265 screen share', failure));
    throw new Error(translate(MESSAGES.hevcRetireFailed, { error: reasonOf(error) }), { cause: error });
  }
}

/** Switches to another screen, window or sound with the same quality. */
export async function switchSharedScreen({ participant, hevc }: ScreenSharer, quality: ScreenShareQuality) {
  if (hevc?.active) await startShell(hevc, quality);
  else await switchScreenShareSource(participant, quality);
}

async function startShell(hevc: HevcScreenShareControl | undefined, quality: ScreenShareQuality): Promise<void> {
  if (!hevc?.capability?.available) throw new Error(hevc?.capability?.reason ?? translate(MESSAGES.hevcUnavailable));
  const stream = await navigator.mediaDevices.getDisplayMedia(screenShareDisplayMediaConstraints(quality));
  await hevc.start(stream, quality).catch((error: unknown) => {
    for (const track of stream.getTracks()) track.stop();
    throw error;
  });
}

export async function stopSharingScreen({ participant, hevc }: ScreenSharer): Promise<void> {
  if (hevc?.active) {
    await hevc.stop().catch((error: unknown) => console.warn('failed to stop H.265 screen share', error));
  } else {
    await participant
      .setScreenShareEnabled(false)
      .catch((error: unknown) => console.warn('failed to stop screen share', error));
  }
}
