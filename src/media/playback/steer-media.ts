// The actions of a player's controls.

/** If the browser refuses to play, nothing changes. */
export function togglePlaying(media: HTMLMediaElement): void {
  if (media.paused) void media.play().catch(() => {});
  else media.pause();
}

export function seekTo(media: HTMLMediaElement, seconds: number): void {
  media.currentTime = seconds;
}

/** Volume 0 also mutes. */
export function setVolume(media: HTMLMediaElement, volume: number): void {
  media.volume = volume;
  media.muted = volume === 0;
}
