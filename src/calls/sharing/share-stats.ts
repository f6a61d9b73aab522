// Statistics that browsers report for a shared screen that is being sent or received.
import type { LocalParticipant, LocalVideoTrack, RemoteVideoTrack } from 'livekit-client';
import { Track } from 'livekit-client';

export interface SenderStats {
  readonly captureWidth?: number;
  readonly captureHeight?: number;
  readonly captureFrameRate?: number;
  readonly configuredMaxBitrate?: number;
  readonly encodedWidth?: number;
  readonly encodedHeight?: number;
  readonly encodedFrameRate?: number;
  /** In bits per second, like all rates here. */
  readonly actualBitrate?: number;
  readonly targetBitrate?: number;
  readonly codec?: string;
  readonly encoderImplementation?: string;
  readonly qualityLimitationReason?: string;
  readonly framesEncoded?: number;
  readonly keyFramesEncoded?: number;
  readonly packetsSent?: number;
  readonly retransmittedPacketsSent?: number;
  readonly nackCount?: number;
  readonly pliCount?: number;
}

export interface ReceiverStats {
  readonly decodedWidth?: number;
  readonly decodedHeight?: number;
  readonly decodedFrameRate?: number;
  readonly actualBitrate?: number;
  readonly codec?: string;
  readonly decoderImplementation?: string;
  readonly framesReceived?: number;
  readonly framesDecoded?: number;
  readonly framesDropped?: number;
  readonly packetsReceived?: number;
  readonly packetsLost?: number;
  readonly nackCount?: number;
  readonly pliCount?: number;
  /** In seconds. */
  readonly jitter?: number;
}

type Outbound = RTCOutboundRtpStreamStats & { readonly encoderImplementation?: string };
interface Sample {
  readonly timestamp: number;
  readonly bytes: number;
}

/** The previous sample of each sender or receiver. */
const samples = new WeakMap<object, Sample>();

export async function readSenderStats(track: LocalVideoTrack): Promise<SenderStats> {
  const { width, height, frameRate } = track.mediaStreamTrack.getSettings();
  const captured: SenderStats = {
    captureWidth: width,
    captureHeight: height,
    captureFrameRate: frameRate,
    configuredMaxBitrate: track.publishOptions?.screenShareEncoding?.maxBitrate,
  };
  const { sender } = track;
  const report = await sender?.getStats();
  const layers = report ? videoStreams<Outbound>(report, 'outbound-rtp') : [];
  const main = largest(layers);
  if (!report || !sender || !main) return captured;
  const target = sum(layers.map(({ targetBitrate }) => targetBitrate));
  return {
    ...captured,
    encodedWidth: main.frameWidth,
    encodedHeight: main.frameHeight,
    encodedFrameRate: main.framesPerSecond,
    actualBitrate: bitrateSince(
      sender,
      sampleOf(layers, ({ bytesSent }) => bytesSent),
    ),
    targetBitrate: target || undefined,
    codec: codecOf(report, main),
    encoderImplementation: main.encoderImplementation,
    qualityLimitationReason: main.qualityLimitationReason,
    framesEncoded: main.framesEncoded,
    keyFramesEncoded: main.keyFramesEncoded,
    packetsSent: main.packetsSent,
    retransmittedPacketsSent: main.retransmittedPacketsSent,
    nackCount: main.nackCount,
    pliCount: main.pliCount,
  };
}

/** `undefined` while the user shares no screen. */
export async function readLocalShareStats(participant: LocalParticipant): Promise<SenderStats | undefined> {
  const track = participant.getTrackPublication(Track.Source.ScreenShare)?.videoTrack;
  return track && readSenderStats(track);
}

export async function readReceiverStats(track: RemoteVideoTrack): Promise<ReceiverStats | undefined> {
  const report = await track.getRTCStatsReport();
  const streams = report ? videoStreams<RTCInboundRtpStreamStats>(report, 'inbound-rtp') : [];
  const main = largest(streams);
  if (!report || !main) return undefined;
  return {
    decodedWidth: main.frameWidth,
    decodedHeight: main.frameHeight,
    decodedFrameRate: main.framesPerSecond,
    actualBitrate: bitrateSince(
      track,
      sampleOf(streams, ({ bytesReceived }) => bytesReceived),
    ),
    codec: codecOf(report, main),
    decoderImplementation: main.decoderImplementation,
    framesReceived: main.framesReceived,
    framesDecoded: main.framesDecoded,
    framesDropped: main.framesDropped,
    packetsReceived: main.packetsReceived,
    packetsLost: main.packetsLost,
    nackCount: main.nackCount,
    pliCount: main.pliCount,
    jitter: main.jitter,
  };
}

const entries = (report: RTCStatsReport): RTCStats[] => {
  const found: RTCStats[] = [];
  report.forEach((entry: RTCStats) => found.push(entry));
  return found;
};

const videoStreams = <Stream extends RTCRtpStreamStats>(report: RTCStatsReport, type: string): Stream[] =>
  (entries(report) as (Stream & { readonly mediaType?: string })[]).filter(
    (entry) => entry.type === type && (entry.kind ?? entry.mediaType) === 'video',
  );

interface Sized {
  readonly frameWidth?: number;
  readonly frameHeight?: number;
}

const area = ({ frameWidth = 0, frameHeight = 0 }: Sized): number => frameWidth * frameHeight;
const largest = <Stream extends Sized>(streams: readonly Stream[]): Stream | undefined =>
  streams.toSorted((a, b) => area(b) - area(a))[0];

const sum = (values: readonly (number | undefined)[]): number =>
  values.reduce<number>((total, value) => total + (value ?? 0), 0);

const sampleOf = <Stream extends RTCStats>(
  streams: readonly Stream[],
  bytesOf: (stream: Stream) => number | undefined,
): Sample => ({
  timestamp: Math.max(...streams.map(({ timestamp }) => timestamp)),
  bytes: sum(streams.map(bytesOf)),
});

/** In bits per second, since the previous call. */
function bitrateSince(of: object, now: Sample): number | undefined {
  const before = samples.get(of);
  samples.set(of, now);
  if (!before) return undefined;
  const bytes = now.bytes - before.bytes;
  const ms = now.timestamp - before.timestamp;
  return ms > 0 && bytes >= 0 ? (bytes * 8 * 1000) / ms : undefined;
}

function codecOf(report: RTCStatsReport, { codecId }: RTCRtpStreamStats): string | undefined {
  const codec = entries(report).find(({ id }) => id === codecId) as { readonly mimeType?: string } | undefined;
  return codec?.mimeType?.toLowerCase().replace(/^video\//, '');
}
