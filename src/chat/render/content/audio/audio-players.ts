// One audio message plays at a time, and the next one further down the page follows by itself.
import type { Release } from '#src/core/contracts/release.ts';

export interface AudioPlayer {
  /** Its element now; absent while the source is still being looked for. */
  readonly element: () => HTMLAudioElement | null | undefined;
  /** Starts it, as soon as it has an element. */
  readonly play: () => void;
}

const players = new Set<AudioPlayer>();

/** For as long as the player is on the page. */
export function registerAudioPlayer(player: AudioPlayer): Release {
  players.add(player);
  return () => {
    players.delete(player);
  };
}

/** Called when an element starts. */
export function pauseOtherAudio(playing: HTMLAudioElement): void {
  for (const { element } of players) {
    const other = element();
    if (other && other !== playing && !other.paused) other.pause();
  }
}

/** Called when an element ends. */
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
