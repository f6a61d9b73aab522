// Texts about the sound of a shared screen.
import { peekDroppedShareAudio, type ShareAudioDrop } from '#src/core/media/share-audio.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { classifyShareAudio, type ShareAudioBasis } from './own-audio-policy.ts';

const BASIS_TEXTS = messageDescriptorMap<ShareAudioBasis>({
  restrictOwnAudio: {
    id: 'screenShareOwnAudio.basis.restrictOwnAudio',
    defaultMessage: 'System audio, this app excluded by the browser',
  },
  callPlayoutCancelled: {
    id: 'screenShareOwnAudio.basis.callPlayoutCancelled',
    defaultMessage: 'System audio, the call cancelled out by the browser',
  },
  processExcludedLoopback: {
    id: 'screenShareOwnAudio.basis.processExcludedLoopback',
    defaultMessage: 'System audio, this app excluded at the device',
  },
  venmic: { id: 'screenShareOwnAudio.basis.venmic', defaultMessage: 'Application audio (PipeWire)' },
  tabScoped: { id: 'screenShareOwnAudio.basis.tabScoped', defaultMessage: "That tab's audio" },
});

const TEXTS = messageDescriptorMap({
  unconfirmed: { id: 'screenShareOwnAudio.state.unconfirmed', defaultMessage: 'Unconfirmed' },
  leftOutSystemMix: {
    id: 'screenShareOwnAudio.state.leftOutSystemMix',
    defaultMessage: 'Left out: the system mix would carry the call',
  },
  leftOutUnconfirmed: {
    id: 'screenShareOwnAudio.state.leftOutUnconfirmed',
    defaultMessage: 'Left out: the browser did not confirm the call was excluded',
  },
  notCaptured: { id: 'screenShareOwnAudio.state.notCaptured', defaultMessage: 'Not captured' },
  droppedOfMonitor: {
    id: 'screenShareOwnAudio.drop.monitor',
    defaultMessage:
      'Full-screen audio would include the call itself and echo it back to everyone, so it was left out. Share a window or a browser tab to include audio.',
  },
  droppedOfSource: {
    id: 'screenShareOwnAudio.drop.source',
    defaultMessage:
      "This source's audio would include the call itself and echo it back to everyone, so it was left out.",
  },
});

/** Describes the shared sound, or why there is none. */
export function shareAudioStateLabel(track?: MediaStreamTrack): string {
  if (track) {
    const decision = classifyShareAudio({ settings: track.getSettings(), label: track.label });
    return decision.publish ? translate(BASIS_TEXTS[decision.basis]) : translate(TEXTS.unconfirmed);
  }
  const drop = peekDroppedShareAudio();
  if (!drop) return translate(TEXTS.notCaptured);
  return translate(drop.reason === 'unrestrictedLoopback' ? TEXTS.leftOutSystemMix : TEXTS.leftOutUnconfirmed);
}

export const shareAudioDropMessage = ({ displaySurface }: ShareAudioDrop): string =>
  translate(displaySurface === 'monitor' ? TEXTS.droppedOfMonitor : TEXTS.droppedOfSource);
