// Calls and mini-apps outlive the screen that shows them. Their owners provide these contexts, whose functions must
// keep their identity; `stage-slots.tsx` has the elements into which they render.
import { createContext } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import type { ChatScope } from './chat-scope.ts';

/** Offers an element to render into until it is released. */
export type OfferPlace = (element: HTMLElement) => Release;

export interface AppStage {
  /** The conversation whose mini-app is running. */
  readonly scope: ChatScope | undefined;
  readonly registerAppStageSlot: OfferPlace;
}

export interface CallStage {
  /** The conversation that the call belongs to. */
  readonly scope: ChatScope | undefined;
  readonly registerCallStageSlot: OfferPlace;
  /** For the call's bar, which is shown on every page during a call. */
  readonly registerCallBarSlot: OfferPlace;
}

export const AppStageContext = createContext<AppStage | undefined>(undefined);
export const CallStageContext = createContext<CallStage | undefined>(undefined);
