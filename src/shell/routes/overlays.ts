// Profiles and settings open over the current page: their history entry stores that page as its background, which stays
// mounted. The route table provides these contexts, and the layout renders the overlays.
import { createContext, useContext } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Location } from './router.tsx';

/** The state stored in history entries. */
export interface RouteState {
  /** The page beneath an overlay. */
  readonly backgroundLocation?: Location;
  /** Where "/" leads after signing in. */
  readonly wanted?: string;
  /** The conversation whose message is being forwarded. */
  readonly forwardFrom?: string;
}

export const routeStateOf = ({ state }: Pick<Location, 'state'>): RouteState => (state as RouteState | null) ?? {};

/** An overlay that opens over another one keeps the page beneath both. */
export const backgroundFor = (location: Location): Location => routeStateOf(location).backgroundLocation ?? location;

export interface ProfileOverlay {
  /** The person whose profile is open. */
  readonly pubkey?: Pubkey | undefined;
  /** True from `begin` until the profile's history entry exists. */
  readonly opening: boolean;
  readonly begin: () => void;
}

export const ProfileOverlayContext = createContext<ProfileOverlay>({ opening: false, begin: () => {} });

export interface SettingsOverlay {
  readonly open: boolean;
  /** Empty for the settings' first page. */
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
