import { sleep } from '#src/core/clock.ts';

const PITCH_HZ = 440;
const LOUDNESS = 0.15;
const FADE_SECS = 0.05;
const TONE_SECS = 0.6;
/** Includes the time until the end of the tone has left the speaker. */
const RELEASE_MS = 700;

/** Plays a short tone on a speaker. Defaults to the system's speaker. */
export async function testSpeaker(deviceId: string | undefined, signal: AbortSignal): Promise<void> {
  const context = new AudioContext();
  const player = new Audio();
  try {
    const destination = context.createMediaStreamDestination();
    const gain = new GainNode(context, { gain: 0 });
    const tone = new OscillatorNode(context, { frequency: PITCH_HZ });
    tone.connect(gain).connect(destination);
    player.srcObject = destination.stream;
    // If the speaker is gone, the tone is played on the system's.
    if (deviceId) await player.setSinkId(deviceId).catch(() => {});
    await player.play();
    if (signal.aborted) return;
    const start = context.currentTime;
    gain.gain.setValueAtTime(0, start);
    gain.gain.linearRampToValueAtTime(LOUDNESS, start + FADE_SECS);
    gain.gain.setValueAtTime(LOUDNESS, start + TONE_SECS - FADE_SECS);
    gain.gain.linearRampToValueAtTime(0, start + TONE_SECS);
    tone.start(start);
    tone.stop(start + TONE_SECS);
    await sleep(RELEASE_MS, signal);
  } finally {
    player.pause();
    player.srcObject = null;
    void context.close();
  }
}
