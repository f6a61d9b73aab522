// A profile and the settings open over the page that was there: their entry in the history remembers that page as its
// background, which stays mounted. The route table fills these contexts, the layout draws the overlays.
import { createContext, useContext } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Location } from './router.tsx';

/** What the entries of the history carry. */
export interface RouteState {
  /** The page beneath an overlay. */
  readonly backgroundLocation?: Location;
  /** Where "/" leads once somebody has signed in. */
  readonly wanted?: string;
  /** The conversation whose message is being forwarded. */
  readonly forwardFrom?: string;
}

export const routeStateOf = ({ state }: Pick<Location, 'state'>): RouteState => (state as RouteState | null) ?? {};

/** An overlay that opens over another one keeps the page beneath both. */
export const backgroundFor = (location: Location): Location => routeStateOf(location).backgroundLocation ?? location;

export interface ProfileOverlay {
  /** Whose profile lies over the page. */
  readonly pubkey?: Pubkey | undefined;
  /** From `begin` until the profile's entry is there. */
  readonly opening: boolean;
  readonly begin: () => void;
}

export const ProfileOverlayContext = createContext<ProfileOverlay>({ opening: false, begin: () => {} });

export interface SettingsOverlay {
  readonly open: boolean;
  /** Empty for the first page of the settings. */
  readonly section: string;
  readonly show: (section?: string) => void;
  readonly close: () => void;
}

export const SettingsOverlayContext = createContext<SettingsOverlay>({
  open: false,
  section: '',
  show: () => {},
  close: () => {},
});

export const useIsSettingsOverlayOpen = (): boolean => useContext(SettingsOverlayContext).open;
