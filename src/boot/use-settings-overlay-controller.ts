// The settings open on top of a page as a history entry, "/settings#<section>", so that Back closes them too. The
// history changes asynchronously, so until then the user's last action determines what is shown.
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { backgroundFor, routeStateOf, type SettingsOverlay } from '#src/shell/routes/overlays.ts';
import type { Location, NavigateFunction } from '#src/shell/routes/router.tsx';

const PATH = '/settings';

interface Wish {
  readonly open: boolean;
  readonly section: string;
}

export function useSettingsOverlayController(location: Location, navigate: NavigateFunction): SettingsOverlay {
  const isOnTop = routeStateOf(location).backgroundLocation !== undefined && location.pathname === PATH;
  const [wish, setWish] = useState<Wish>();
  /** A navigation by this overlay that the location doesn't reflect yet. */
  const underway = useRef<'push' | 'back'>(undefined);

  const push = (section: string, replace: boolean) => {
    if (!replace) underway.current = 'push';
    const state = { backgroundLocation: backgroundFor(location) };
    void navigate(pathOf(section), { state, replace });
  };
  const goBack = () => {
    underway.current = 'back';
    void navigate(-1);
  };

  const onArrival = useEffectEvent(() => {
    const arrived = underway.current;
    underway.current = undefined;
    if (wish && !wish.open && isOnTop) goBack();
    else if (wish?.open && !isOnTop && arrived === 'back') push(wish.section, false);
    else setWish(undefined);
  });
  useEffect(() => onArrival(), [location]);

  return {
    open: wish ? wish.open : isOnTop,
    section: wish?.open ? wish.section : isOnTop ? location.hash.slice(1) : '',
    show: (section = '') => {
      const isPage = !isOnTop && location.pathname === PATH;
      if (isPage && !underway.current) {
        void navigate(pathOf(section), { replace: true });
        return;
      }
      setWish({ open: true, section });
      if (underway.current !== 'back') push(section, isOnTop || underway.current === 'push');
    },
    close: () => {
      setWish({ open: false, section: '' });
      if (!underway.current && isOnTop) goBack();
    },
  };
}

const pathOf = (section: string): string => (section ? `${PATH}#${section}` : PATH);
