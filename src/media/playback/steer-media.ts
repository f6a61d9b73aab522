// What the controls of a player do with its element.

/** A refusal leaves it as it was. */
export function togglePlaying(media: HTMLMediaElement): void {
  if (media.paused) void media.play().catch(() => {});
  else media.pause();
}

export function seekTo(media: HTMLMediaElement, seconds: number): void {
  media.currentTime = seconds;
}

/** Nothing is as quiet as muted. */
export function setVolume(media: HTMLMediaElement, volume: number): void {
  media.volume = volume;
  media.muted = volume === 0;
}
