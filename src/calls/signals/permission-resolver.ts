// What the participants of the current call may do. The call's room registers it here for the video tiles, the audio
// output and the recorder.
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import type { VoicePermissionResolver } from '#src/community/protocol/rules/voice-access.ts';

/** Volume factor for everybody else while a priority speaker talks. */
const BEHIND_PRIORITY = 0.3;

let resolve: VoicePermissionResolver | undefined;
let isPriorityTalking = false;
const listeners = new Listeners();

/** Without an argument, everybody may do everything. */
export function setVoicePermissionResolver(resolver?: VoicePermissionResolver): void {
  resolve = resolver;
  listeners.notify();
}

export const subscribeVoicePermissions = (listener: () => void): Release => listeners.subscribe(listener);

export const voiceMaySpeak = (pubkey: string): boolean => resolve?.(pubkey).speak ?? true;
export const voiceMayVideo = (pubkey: string): boolean => resolve?.(pubkey).video ?? true;
export const isPrioritySpeaker = (pubkey: string): boolean => resolve?.(pubkey).priority ?? false;

export function setPrioritySpeaking(isTalking: boolean): void {
  if (isTalking === isPriorityTalking) return;
  isPriorityTalking = isTalking;
  listeners.notify();
}

/** Multiplied with the volume that the user has set. */
export function voiceVolumeFactor(pubkey: string): number {
  if (!voiceMaySpeak(pubkey)) return 0;
  return isPriorityTalking && !isPrioritySpeaker(pubkey) ? BEHIND_PRIORITY : 1;
}
