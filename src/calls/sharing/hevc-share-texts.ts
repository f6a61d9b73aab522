import type { TextValues } from '#src/i18n/app-intl.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';

const TEXTS = messageDescriptorMap({
  notConnected: {
    id: 'persistentVoiceRoom.hevc.notConnected',
    defaultMessage: 'The Tavrine voice room is not connected.',
  },
  noVideoTrack: {
    id: 'persistentVoiceRoom.hevc.noVideoTrack',
    defaultMessage: 'The selected source did not provide a video track.',
  },
  cancelled: { id: 'persistentVoiceRoom.hevc.cancelled', defaultMessage: 'The H.265 screen share was cancelled.' },
  encoderUnavailable: {
    id: 'persistentVoiceRoom.hevc.encoderUnavailable',
    defaultMessage: 'The Linux H.265 encoder is unavailable.',
  },
  retireFailed: {
    id: 'persistentVoiceRoom.hevc.retireFailed',
    defaultMessage: 'The previous H.265 publisher could not be retired: {detail}',
  },
  retireFailedSwitching: {
    id: 'persistentVoiceRoom.hevc.retireFailedSwitching',
    defaultMessage:
      'The previous H.265 screen share stopped locally, but its publisher could not be retired before switching: {detail}',
  },
  switchCancelled: {
    id: 'persistentVoiceRoom.hevc.switchCancelled',
    defaultMessage: 'The previous H.265 screen share stopped while switching, and the replacement was cancelled.',
  },
  switchNoAccess: {
    id: 'persistentVoiceRoom.hevc.switchNoAccess',
    defaultMessage:
      'The previous H.265 screen share stopped while switching, and the replacement could not obtain access: {detail}',
  },
  waitingFirstFrame: {
    id: 'persistentVoiceRoom.hevc.waitingFirstFrame',
    defaultMessage: 'Waiting for first captured frame',
  },
  staleSession: {
    id: 'persistentVoiceRoom.hevc.staleSession',
    defaultMessage: 'The H.265 publisher returned a retired or uncorrelated session.',
  },
  startFailed: {
    id: 'persistentVoiceRoom.hevc.startFailed',
    defaultMessage: 'The H.265 publisher failed to start.',
  },
  switchStartFailed: {
    id: 'persistentVoiceRoom.hevc.switchStartFailed',
    defaultMessage:
      'The previous H.265 screen share stopped while switching, and the replacement could not start: {detail}',
  },
});

type HevcShareText = keyof typeof TEXTS;
export const hevcShareText = (name: HevcShareText): string => translate(TEXTS[name]);
export const hevcShareError = (name: HevcShareText, values?: TextValues): Error =>
  new Error(translate(TEXTS[name], values));
