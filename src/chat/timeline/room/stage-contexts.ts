// Who draws something that outlives the screen: a call, or a mini-app. Whoever holds it fills the contexts, and keeps their
// functions the same. `stage-slots.tsx` has the places.
import { createContext } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import type { ChatScope } from './chat-scope.ts';

/** Offers an element to draw into until released. */
export type OfferPlace = (element: HTMLElement) => Release;

export interface AppStage {
  /** The conversation whose mini-app runs. */
  readonly scope: ChatScope | undefined;
  readonly registerAppStageSlot: OfferPlace;
}

export interface CallStage {
  /** The conversation that has the call. */
  readonly scope: ChatScope | undefined;
  readonly registerCallStageSlot: OfferPlace;
  /** For the bar of the call, which shows wherever one is. */
  readonly registerCallBarSlot: OfferPlace;
}

export const AppStageContext = createContext<AppStage | undefined>(undefined);
export const CallStageContext = createContext<CallStage | undefined>(undefined);
