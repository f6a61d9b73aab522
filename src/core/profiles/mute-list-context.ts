import { createContext } from 'react';

export interface MuteListState {
  readonly mutedPubkeys: ReadonlySet<string>;
  /** Something is known, so lists that must not flash muted people may be drawn. */
  readonly ready: boolean;
  /** The relays have answered. */
  readonly wireReady: boolean;
  readonly configReady: boolean;
}

/** Whom the signed-in account has muted. Accounts, which stand above this folder, fill it. */
export const MuteListContext = createContext<MuteListState>({
  mutedPubkeys: new Set(),
  ready: true,
  wireReady: true,
  configReady: true,
});
