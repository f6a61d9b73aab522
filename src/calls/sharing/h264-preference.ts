// End-to-end encrypted frames survive only in H.264 profiles that may be split among packets. Browsers offer profiles
// of both kinds.
import { type LocalParticipant, ParticipantEvent, Track } from 'livekit-client';
import type { Release } from '#src/core/contracts/release.ts';
import { videoSenderCodecs } from './codecs.ts';

const HELPERS = /\/(rtx|red|ulpfec|flexfec-03)$/i;

export function installH264Preference(
  participant: LocalParticipant,
  { endToEndEncrypted }: { readonly endToEndEncrypted: boolean },
): Release {
  const prefer = (sender: RTCRtpSender, track: Track) => {
    if (track.source !== Track.Source.ScreenShare || !asksForH264(track)) return;
    if (!endToEndEncrypted && !isLinux()) return;
    try {
      const codecs = preferredH264Codecs(videoSenderCodecs() ?? []);
      const transceivers = participant.engine.pcManager?.publisher.getTransceivers() ?? [];
      if (codecs.length > 0) transceivers.find((each) => each.sender === sender)?.setCodecPreferences(codecs);
    } catch (error) {
      console.warn('failed to prefer a compatible H.264 screen-share profile', error);
    }
  };
  participant.on(ParticipantEvent.LocalSenderCreated, prefer);
  return () => void participant.off(ParticipantEvent.LocalSenderCreated, prefer);
}

const asksForH264 = (track: Track & { readonly publishOptions?: { readonly videoCodec?: string } }): boolean =>
  track.publishOptions?.videoCodec === 'h264';

/** H.264 profiles whose frames can be split among packets, followed by the codecs that repair packet loss. */
export function preferredH264Codecs(codecs: readonly RTCRtpCodec[]): RTCRtpCodec[] {
  const h264 = codecs.filter(({ mimeType }) => mimeType.toLowerCase() === 'video/h264');
  const split = h264.filter(({ sdpFmtpLine }) => sdpFmtpLine?.includes('packetization-mode=1'));
  if (h264.length === 0) return [];
  return [...(split.length > 0 ? split : h264), ...codecs.filter(({ mimeType }) => HELPERS.test(mimeType))];
}

function isLinux(): boolean {
  const { userAgentData, platform, userAgent } = navigator as Navigator & {
    readonly userAgentData?: { readonly platform?: string };
  };
  return /linux/i.test(userAgentData?.platform || platform || userAgent);
}
