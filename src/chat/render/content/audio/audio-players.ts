// Only one audio message plays at a time. When it ends, the next one further down the page starts.
import type { Release } from '#src/core/contracts/release.ts';

export interface AudioPlayer {
  /** The current audio element; undefined until the source is known. */
  readonly element: () => HTMLAudioElement | null | undefined;
  /** Starts playback as soon as there is an element. */
  readonly play: () => void;
}

const players = new Set<AudioPlayer>();

/** Registers a mounted player. */
export function registerAudioPlayer(player: AudioPlayer): Release {
  players.add(player);
  return () => {
    players.delete(player);
  };
}

/** Call this when an element starts playing. */
export function pauseOtherAudio(playing: HTMLAudioElement): void {
  for (const { element } of players) {
    const other = element();
    if (other && other !== playing && !other.paused) other.pause();
  }
}

/** Call this when an element has ended. */
export function playNextAudio(ended: HTMLAudioElement): void {
  let next: { readonly element: HTMLAudioElement; readonly play: () => void } | undefined;
  for (const player of players) {
    const element = player.element();
    if (element && isBefore(ended, element) && (!next || isBefore(element, next.element))) {
      next = { element, play: player.play };
    }
  }
  next?.play();
}

const isBefore = (first: Node, second: Node): boolean =>
  (first.compareDocumentPosition(second) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;
