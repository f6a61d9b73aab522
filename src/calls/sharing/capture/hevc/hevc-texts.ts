import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { TextValues } from '#src/i18n/app-intl.ts';

const TEXTS = messageDescriptorMap({
  unavailable: {
    id: 'desktop.hevcUnavailable',
    defaultMessage: 'This OSTREL build does not contain the custom H.265 publisher.',
  },
  probeFailed: { id: 'desktop.hevcProbeFailed', defaultMessage: 'The H.265 capability probe failed.' },
  shellLacksIt: {
    id: 'desktop.hevcShellLacksIt',
    defaultMessage: 'This OSTREL shell does not contain the custom H.265 publisher.',
  },
  cantConvert: {
    id: 'desktop.hevcCantConvert',
    defaultMessage: 'This desktop runtime cannot convert captured frames for H.265.',
  },
  cancelled: { id: 'desktop.hevcCancelled', defaultMessage: 'The H.265 start was cancelled.' },
  superseded: { id: 'desktop.hevcSuperseded', defaultMessage: 'The H.265 start was superseded.' },
  cancelledBeforeFirstFrame: {
    id: 'desktop.hevcCancelledBeforeFirstFrame',
    defaultMessage: 'The H.265 start was cancelled before its first frame was accepted.',
  },
  sourceEnded: {
    id: 'desktop.hevcSourceEnded',
    defaultMessage: 'The selected screen source ended before capture began.',
  },
  trackRejected: {
    id: 'desktop.hevcTrackRejected',
    defaultMessage: 'Chromium rejected the captured video track.',
  },
  noFrame: {
    id: 'desktop.hevcNoFrame',
    defaultMessage: 'No captured video frame became available within 15 seconds ({details}).',
  },
  noCanvas: {
    id: 'desktop.hevcNoCanvas',
    defaultMessage: 'Could not create the H.265 frame conversion canvas.',
  },
  noSession: {
    id: 'desktop.hevcNoSession',
    defaultMessage: 'The H.265 encoder did not identify its frame channel.',
  },
  noPort: { id: 'desktop.hevcNoPort', defaultMessage: 'The H.265 frame channel did not open.' },
  notAccepted: {
    id: 'desktop.hevcNotAccepted',
    defaultMessage: 'FFmpeg did not accept a capture frame within 10 seconds.',
  },
  pipelineFailed: {
    id: 'desktop.hevcPipelineFailed',
    defaultMessage: 'The H.265 pipeline failed before sending video.',
  },
  noVideo: {
    id: 'desktop.hevcNoVideo',
    defaultMessage: 'The H.265 pipeline did not produce video within 20 seconds.',
  },
  startFailed: {
    id: 'desktop.hevcStartFailed',
    defaultMessage: 'Could not start the H.265 capture pipeline: {reason}',
  },
});

export type HevcText = keyof typeof TEXTS;
export const hevcText = (name: HevcText, values?: TextValues): string => translate(TEXTS[name], values);
export const hevcError = (name: HevcText, values?: TextValues): Error => new Error(hevcText(name, values));
