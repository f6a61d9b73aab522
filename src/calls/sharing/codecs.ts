// Determines the codecs with which this device can share a screen.
import { SCREEN_SHARE_CODECS, type ScreenShareCodec, type ScreenShareQuality } from './quality.ts';

export interface CodecConditions {
  readonly endToEndEncrypted: boolean;
  /** The desktop shell can encode H.265 itself. */
  readonly customHevc: boolean;
}

export function availableScreenShareCodecs({
  endToEndEncrypted,
  customHevc,
}: CodecConditions): ReadonlySet<ScreenShareCodec> {
  const sent = sentCodecs().filter((id) => id !== 'av1' || !endToEndEncrypted);
  return new Set(customHevc ? [...sent, 'h265'] : sent);
}

function sentCodecs(): ScreenShareCodec[] {
  const codecs = videoSenderCodecs();
  if (!codecs) return ['vp8', 'h264'];
  const types = new Set(codecs.map(({ mimeType }) => mimeType.toLowerCase()));
  return SCREEN_SHARE_CODECS.map(({ id }) => id).filter((id) => types.has(`video/${id}`));
}

/** `undefined` if the browser doesn't report them. */
export const videoSenderCodecs = (): RTCRtpCodec[] | undefined =>
  globalThis.RTCRtpSender?.getCapabilities?.('video')?.codecs;

/** Not translated, because it names components of browsers. */
export function codecUnavailableReason(
  id: ScreenShareCodec,
  { endToEndEncrypted }: Pick<CodecConditions, 'endToEndEncrypted'>,
): string {
  if (id === 'av1' && endToEndEncrypted) return 'LiveKit cannot frame-encrypt AV1 yet';
  if (id === 'h265') return 'this WebRTC sender exposes no HEVC encoder (OBS uses a separate encoder stack)';
  return 'this WebRTC sender does not expose the codec';
}

export function fitCodecToAvailable(
  quality: ScreenShareQuality,
  available: ReadonlySet<ScreenShareCodec>,
): ScreenShareQuality {
  if (available.has(quality.codec)) return quality;
  return { ...quality, codec: SCREEN_SHARE_CODECS.find(({ id }) => available.has(id))?.id ?? 'vp8' };
}
