// Formats the statistics of a shared screen as one line of text.
import type { HevcScreenShareStatus } from '#src/core/desktop/types.ts';
import type { AppIntl } from '#src/i18n/app-intl.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { currentLocale } from '#src/i18n/translate.ts';
import type { SenderStats } from './share-stats.ts';

const MESSAGES = messageDescriptorMap({
  captureAt: {
    id: 'screenShareQualityDialog.stats.captureAt',
    defaultMessage: 'Capture {width}×{height} at {fps} FPS',
  },
  capture: { id: 'screenShareQualityDialog.stats.capture', defaultMessage: 'Capture {width}×{height}' },
  encodedAt: {
    id: 'screenShareQualityDialog.stats.encodedAt',
    defaultMessage: 'encoded {width}×{height} at {fps} FPS',
  },
  encoded: { id: 'screenShareQualityDialog.stats.encoded', defaultMessage: 'encoded {width}×{height}' },
  encodedFps: { id: 'screenShareQualityDialog.stats.encodedFps', defaultMessage: 'encoded at {fps} FPS' },
  codecVia: { id: 'screenShareQualityDialog.stats.codecVia', defaultMessage: '{codec} via {encoder}' },
  via: { id: 'screenShareQualityDialog.stats.via', defaultMessage: 'via {encoder}' },
  mediaSent: { id: 'screenShareQualityDialog.stats.mediaSent', defaultMessage: '{mbps} Mbps media sent' },
  webrtcTarget: { id: 'screenShareQualityDialog.stats.webrtcTarget', defaultMessage: '{mbps} Mbps WebRTC target' },
  ceiling: { id: 'screenShareQualityDialog.stats.ceiling', defaultMessage: '{mbps} Mbps ceiling' },
  limitedBy: { id: 'screenShareQualityDialog.stats.limitedBy', defaultMessage: 'limited by {reason}' },
});

const NATIVE = messageDescriptorMap({
  sizeAt: { id: 'screenShareQualityDialog.native.sizeAt', defaultMessage: '{width}×{height} at {fps} FPS' },
  viaOn: { id: 'screenShareQualityDialog.native.viaOn', defaultMessage: 'H.265 via {backend} on {device}' },
  via: { id: 'screenShareQualityDialog.native.via', defaultMessage: 'H.265 via {backend}' },
  cbrTarget: { id: 'screenShareQualityDialog.native.cbrTarget', defaultMessage: '{mbps} Mbps CBR target' },
  dropped: {
    id: 'screenShareQualityDialog.native.dropped',
    defaultMessage: '{count, plural, one {# frame dropped at encoder input} other {# frames dropped at encoder input}}',
  },
});

/** Converts bits per second, with two decimals. */
export const mbps = (bitrate: number): string => withDecimals(bitrate / 1_000_000, 2);

export const withDecimals = (value: number, count: number): string =>
  value.toLocaleString(currentLocale(), { minimumFractionDigits: count, maximumFractionDigits: count });

const known = (parts: readonly (string | false | undefined | 0)[]): string => parts.filter(Boolean).join('; ');

export function formatSenderStats({ formatMessage }: AppIntl, stats: SenderStats): string {
  const { captureWidth: width = '?', captureHeight: height = '?', captureFrameRate, encoderImplementation } = stats;
  const codec = stats.codec?.toUpperCase();
  const { qualityLimitationReason: limit } = stats;
  return known([
    captureFrameRate
      ? formatMessage(MESSAGES.captureAt, { width, height, fps: Math.round(captureFrameRate) })
      : formatMessage(MESSAGES.capture, { width, height }),
    formatEncoded({ formatMessage }, stats),
    codec && encoderImplementation
      ? formatMessage(MESSAGES.codecVia, { codec, encoder: encoderImplementation })
      : (codec ?? (encoderImplementation && formatMessage(MESSAGES.via, { encoder: encoderImplementation }))),
    stats.actualBitrate !== undefined && formatMessage(MESSAGES.mediaSent, { mbps: mbps(stats.actualBitrate) }),
    stats.targetBitrate !== undefined && formatMessage(MESSAGES.webrtcTarget, { mbps: mbps(stats.targetBitrate) }),
    stats.configuredMaxBitrate !== undefined &&
      formatMessage(MESSAGES.ceiling, { mbps: mbps(stats.configuredMaxBitrate) }),
    limit && limit !== 'none' && formatMessage(MESSAGES.limitedBy, { reason: limit }),
  ]);
}

function formatEncoded({ formatMessage }: Pick<AppIntl, 'formatMessage'>, stats: SenderStats): string | undefined {
  const { encodedWidth: width, encodedHeight: height, encodedFrameRate } = stats;
  const fps = encodedFrameRate && Math.round(encodedFrameRate);
  if (width && height) return formatMessage(fps ? MESSAGES.encodedAt : MESSAGES.encoded, { width, height, fps });
  return fps ? formatMessage(MESSAGES.encodedFps, { fps }) : undefined;
}

export function formatNativeSenderStats({ formatMessage }: AppIntl, status: HevcScreenShareStatus): string {
  const { width = '?', height = '?', frameRate, device, bitrate, framesDropped } = status;
  const backend = status.backend ?? 'FFmpeg/VA-API';
  return known([
    frameRate ? formatMessage(NATIVE.sizeAt, { width, height, fps: Math.round(frameRate) }) : `${width}×${height}`,
    device ? formatMessage(NATIVE.viaOn, { backend, device }) : formatMessage(NATIVE.via, { backend }),
    bitrate && formatMessage(NATIVE.cbrTarget, { mbps: mbps(bitrate) }),
    framesDropped && formatMessage(NATIVE.dropped, { count: framesDropped }),
  ]);
}
