// A shared screen must not carry the sound of the call back into the call.

export type ShareAudioVerdict =
  | { readonly publish: true }
  | { readonly publish: false; readonly reason: ShareAudioDrop['reason'] };

/** Whether the sound of a captured track is free of the call's own. */
export type JudgeShareAudio = (track: {
  readonly settings: MediaTrackSettings;
  readonly label: string;
}) => ShareAudioVerdict;

/** Why a capture went without sound. */
export interface ShareAudioDrop {
  readonly reason: 'unrestrictedLoopback' | 'unconfirmed';
  readonly displaySurface: string | undefined;
}

let drop: ShareAudioDrop | undefined;

/** Takes the tracks out of a capture that may not be heard, and remembers why for the call's screen. */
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

/** For the one notice of a capture. */
export function takeDroppedShareAudio(): ShareAudioDrop | undefined {
  const taken = drop;
  drop = undefined;
  return taken;
}
