import { useEffect, useRef, useState } from 'react';

const HIDE_MS = 2_500;

/** Shows a video's controls while it is paused, and for a moment after each movement while it plays. */
export function useShownControls(isPlaying: boolean) {
  const [isResting, setIsResting] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const hideSoon = () => {
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setIsResting(true), HIDE_MS);
  };
  useEffect(() => () => clearTimeout(timer.current), []);
  return {
    areShown: !isPlaying || !isResting,
    reveal: () => {
      setIsResting(false);
      hideSoon();
    },
    hideSoon,
  };
}
