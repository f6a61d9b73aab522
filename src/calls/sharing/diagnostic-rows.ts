// The rows of the dialog "Stream details".
import type { HevcScreenShareStatus } from '#src/core/desktop/types.ts';
import type { AppIntl } from '#src/i18n/app-intl.ts';
import { type MessageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import type { ReceiverStats, SenderStats } from './share-stats.ts';
import { mbps, withDecimals } from './stats-texts.ts';

export type DiagnosticRow = readonly [label: MessageDescriptor, value: string];

const WORDS = messageDescriptorMap({
  waiting: { id: 'screenShareDiagnosticsDialog.waiting', defaultMessage: 'Waiting…' },
  notReported: { id: 'screenShareDiagnosticsDialog.notReported', defaultMessage: 'Browser did not report it' },
  starting: { id: 'screenShareDiagnosticsDialog.starting', defaultMessage: 'Starting…' },
});
const SHARED = messageDescriptorMap({
  encodedOutput: { id: 'screenShareDiagnosticsDialog.label.encodedOutput', defaultMessage: 'Encoded output' },
  codec: { id: 'screenShareDiagnosticsDialog.label.codec', defaultMessage: 'Codec' },
  encoder: { id: 'screenShareDiagnosticsDialog.label.encoder', defaultMessage: 'Encoder' },
  mediaBitrate: { id: 'screenShareDiagnosticsDialog.label.mediaBitrate', defaultMessage: 'Media bitrate' },
  nackPliRequests: {
    id: 'screenShareDiagnosticsDialog.label.nackPliRequests',
    defaultMessage: 'NACK / PLI requests',
  },
});
const NATIVE = messageDescriptorMap({
  vaApiDevice: { id: 'screenShareDiagnosticsDialog.label.vaApiDevice', defaultMessage: 'VA-API device' },
  cbrTarget: { id: 'screenShareDiagnosticsDialog.label.cbrTarget', defaultMessage: 'CBR target' },
  pipeline: { id: 'screenShareDiagnosticsDialog.label.pipeline', defaultMessage: 'Pipeline' },
  inputFramesMissed: {
    id: 'screenShareDiagnosticsDialog.label.inputFramesMissed',
    defaultMessage: 'Input frames / missed',
  },
  encoderInputRate: {
    id: 'screenShareDiagnosticsDialog.label.encoderInputRate',
    defaultMessage: 'Encoder input rate',
  },
  encodedMediaRate: {
    id: 'screenShareDiagnosticsDialog.label.encodedMediaRate',
    defaultMessage: 'Encoded media rate',
  },
  publisherState: { id: 'screenShareDiagnosticsDialog.label.publisherState', defaultMessage: 'Publisher state' },
});
const SENDING = messageDescriptorMap({
  capture: { id: 'screenShareDiagnosticsDialog.label.capture', defaultMessage: 'Capture' },
  webrtcTarget: { id: 'screenShareDiagnosticsDialog.label.webrtcTarget', defaultMessage: 'WebRTC target' },
  configuredCeiling: {
    id: 'screenShareDiagnosticsDialog.label.configuredCeiling',
    defaultMessage: 'Configured ceiling',
  },
  qualityLimit: { id: 'screenShareDiagnosticsDialog.label.qualityLimit', defaultMessage: 'Quality limit' },
  framesKeyframes: { id: 'screenShareDiagnosticsDialog.label.framesKeyframes', defaultMessage: 'Frames / keyframes' },
  packetsRetransmits: {
    id: 'screenShareDiagnosticsDialog.label.packetsRetransmits',
    defaultMessage: 'Packets / retransmits',
  },
  audio: { id: 'screenShareDiagnosticsDialog.label.audio', defaultMessage: 'Audio' },
});
const RECEIVING = messageDescriptorMap({
  decodedOutput: { id: 'screenShareDiagnosticsDialog.label.decodedOutput', defaultMessage: 'Decoded output' },
  decoder: { id: 'screenShareDiagnosticsDialog.label.decoder', defaultMessage: 'Decoder' },
  framesReceivedDecoded: {
    id: 'screenShareDiagnosticsDialog.label.framesReceivedDecoded',
    defaultMessage: 'Frames received / decoded',
  },
  framesDropped: { id: 'screenShareDiagnosticsDialog.label.framesDropped', defaultMessage: 'Frames dropped' },
  packetsReceivedLost: {
    id: 'screenShareDiagnosticsDialog.label.packetsReceivedLost',
    defaultMessage: 'Packets received / lost',
  },
  jitter: { id: 'screenShareDiagnosticsDialog.label.jitter', defaultMessage: 'Jitter' },
});

type Words = Pick<AppIntl, 'formatMessage'>;

export function nativeRows({ formatMessage }: Words, status: HevcScreenShareStatus): DiagnosticRow[] {
  const waiting = formatMessage(WORDS.waiting);
  const rate = (bitrate: number | undefined) => formatRate(bitrate) ?? waiting;
  const { inputFrameRate } = status;
  return [
    [SHARED.encodedOutput, formatSize(status.width, status.height, status.frameRate) ?? waiting],
    [SHARED.codec, 'H.265 / HEVC Main'],
    [SHARED.encoder, status.backend ?? 'FFmpeg hevc_vaapi'],
    [NATIVE.vaApiDevice, status.device ?? waiting],
    [NATIVE.cbrTarget, rate(status.bitrate)],
    [NATIVE.pipeline, status.pipelineStage ?? formatMessage(WORDS.starting)],
    [NATIVE.inputFramesMissed, `${status.framesReceived ?? 0} / ${status.framesDropped ?? 0}`],
    [NATIVE.encoderInputRate, inputFrameRate === undefined ? waiting : `${withDecimals(inputFrameRate, 1)} FPS`],
    [NATIVE.encodedMediaRate, rate(status.encodedBitrate)],
    [NATIVE.publisherState, status.state],
  ];
}

export function senderRows({ formatMessage }: Words, stats: SenderStats, audio: string | undefined): DiagnosticRow[] {
  const waiting = formatMessage(WORDS.waiting);
  const rate = (bitrate: number | undefined) => formatRate(bitrate) ?? waiting;
  const pair = (first: number | undefined, second: number | undefined) => formatPair(first, second) ?? waiting;
  return [
    [SENDING.capture, formatSize(stats.captureWidth, stats.captureHeight, stats.captureFrameRate) ?? waiting],
    [SHARED.encodedOutput, formatSize(stats.encodedWidth, stats.encodedHeight, stats.encodedFrameRate) ?? waiting],
    [SHARED.codec, stats.codec?.toUpperCase() ?? waiting],
    [SHARED.encoder, stats.encoderImplementation ?? formatMessage(WORDS.notReported)],
    [SHARED.mediaBitrate, rate(stats.actualBitrate)],
    [SENDING.webrtcTarget, rate(stats.targetBitrate)],
    [SENDING.configuredCeiling, rate(stats.configuredMaxBitrate)],
    [SENDING.qualityLimit, stats.qualityLimitationReason ?? waiting],
    [SENDING.framesKeyframes, pair(stats.framesEncoded, stats.keyFramesEncoded)],
    [SENDING.packetsRetransmits, pair(stats.packetsSent, stats.retransmittedPacketsSent)],
    [SHARED.nackPliRequests, pair(stats.nackCount, stats.pliCount)],
    [SENDING.audio, audio ?? waiting],
  ];
}

export function receiverRows({ formatMessage }: Words, stats: ReceiverStats): DiagnosticRow[] {
  const waiting = formatMessage(WORDS.waiting);
  const pair = (first: number | undefined, second: number | undefined) => formatPair(first, second) ?? waiting;
  return [
    [RECEIVING.decodedOutput, formatSize(stats.decodedWidth, stats.decodedHeight, stats.decodedFrameRate) ?? waiting],
    [SHARED.codec, stats.codec?.toUpperCase() ?? waiting],
    [RECEIVING.decoder, stats.decoderImplementation ?? formatMessage(WORDS.notReported)],
    [SHARED.mediaBitrate, formatRate(stats.actualBitrate) ?? waiting],
    [RECEIVING.framesReceivedDecoded, pair(stats.framesReceived, stats.framesDecoded)],
    [RECEIVING.framesDropped, stats.framesDropped?.toString() ?? waiting],
    [RECEIVING.packetsReceivedLost, pair(stats.packetsReceived, stats.packetsLost)],
    [SHARED.nackPliRequests, pair(stats.nackCount, stats.pliCount)],
    [RECEIVING.jitter, stats.jitter === undefined ? waiting : `${withDecimals(stats.jitter * 1000, 1)} ms`],
  ];
}

const formatRate = (bitrate: number | undefined): string | undefined =>
  bitrate === undefined ? undefined : `${mbps(bitrate)} Mbps`;

const formatPair = (first: number | undefined, second: number | undefined): string | undefined =>
  first === undefined && second === undefined ? undefined : `${first ?? 0} / ${second ?? 0}`;

function formatSize(width?: number, height?: number, frameRate?: number): string | undefined {
  if (!width || !height) return undefined;
  return `${width}×${height}${frameRate ? ` @ ${Math.round(frameRate)} FPS` : ''}`;
}
