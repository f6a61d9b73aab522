import { createContext } from 'react';

export interface MuteListState {
  readonly mutedPubkeys: ReadonlySet<string>;
  /** The list is at least partly known, so member lists can be rendered without muted users appearing briefly. */
  readonly ready: boolean;
  /** The relays have answered. */
  readonly wireReady: boolean;
  readonly configReady: boolean;
  /** The signer couldn't read the list, so users may be missing. */
  readonly isUnreadable?: boolean | undefined;
}

/** The users muted by the signed-in account. The accounts folder provides the value. */
export const MuteListContext = createContext<MuteListState>({
  mutedPubkeys: new Set(),
  ready: true,
  wireReady: true,
  configReady: true,
});
