// Sharing a screen must not send the call's own sound back into the call.

export type ShareAudioVerdict =
  | { readonly publish: true }
  | { readonly publish: false; readonly reason: ShareAudioDrop['reason'] };

/** Whether a captured audio track is free of the call's own sound. */
export type JudgeShareAudio = (track: {
  readonly settings: MediaTrackSettings;
  readonly label: string;
}) => ShareAudioVerdict;

/** Why the sound of a screen share was dropped. */
export interface ShareAudioDrop {
  readonly reason: 'unrestrictedLoopback' | 'unconfirmed';
  readonly displaySurface: string | undefined;
}

let drop: ShareAudioDrop | undefined;

/** Removes the audio tracks that must not be published, and remembers why, for the call's screen. */
export function applyShareAudioPolicy(stream: MediaStream, judge: JudgeShareAudio): ShareAudioDrop | undefined {
  drop = undefined;
  for (const track of stream.getAudioTracks()) {
    const settings = track.getSettings();
    const verdict = judge({ settings, label: track.label });
    if (verdict.publish) continue;
    track.stop();
    stream.removeTrack(track);
    drop = { reason: verdict.reason, displaySurface: settings.displaySurface };
  }
  return drop;
}

export const peekDroppedShareAudio = (): ShareAudioDrop | undefined => drop;

/** Returns the reason once, for the notice. */
export function takeDroppedShareAudio(): ShareAudioDrop | undefined {
  const taken = drop;
  drop = undefined;
  return taken;
}
