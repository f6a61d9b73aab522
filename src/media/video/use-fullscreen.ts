import { useEffect, useState } from 'react';
import { holdScrollForFullscreen } from './hold-scroll.ts';

/** Older phone browsers can show only the video itself in full screen, with a function of their own. */
interface OldVideo extends HTMLVideoElement {
  webkitEnterFullscreen?(): void;
}

/** Whether the player fills the screen, and a function that toggles this. */
export function useFullscreen(box: HTMLElement | null, video: HTMLVideoElement | null) {
  const [isFullscreen, setIsFullscreen] = useState(false);
  useEffect(() => {
    const update = () => setIsFullscreen(box !== null && document.fullscreenElement === box);
    document.addEventListener('fullscreenchange', update);
    return () => document.removeEventListener('fullscreenchange', update);
  }, [box]);
  const toggle = async () => {
    if (!box || !video) return;
    if (document.fullscreenElement === box) {
      await document.exitFullscreen();
      return;
    }
    holdScrollForFullscreen(box);
    try {
      await box.requestFullscreen({ navigationUI: 'hide' });
    } catch {
      const film: OldVideo = video;
      if (film.webkitEnterFullscreen) film.webkitEnterFullscreen();
      else await film.requestFullscreen?.().catch(() => {}); // Full screen isn't allowed here.
    }
  };
  return { isFullscreen, toggle };
}
