// Places above a conversation into which something draws that outlives the screen: a mini-app, or a call.
import { createContext, useContext, useEffect, useRef } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { PaneCoveredContext } from '#src/shell/gestures/pane-covered.ts';
import { chatScopeKey, type ChatScope } from './chat-scope.ts';

/** Offers an element to draw into until released. */
type OfferPlace = (element: HTMLElement) => Release;

export interface AppStage {
  /** The conversation whose mini-app runs. */
  readonly scope: ChatScope | undefined;
  readonly registerAppStageSlot: OfferPlace;
}

/** Filled by whatever runs mini-apps; it must keep its functions. */
export const AppStageContext = createContext<AppStage | undefined>(undefined);
/** Filled by whatever holds the call. */
export const CallStageContext = createContext<OfferPlace | undefined>(undefined);

/** Where the mini-app of this conversation shows. */
export function AppStageSlot({ scope }: { readonly scope: ChatScope }) {
  const stage = useContext(AppStageContext);
  const isHere = stage?.scope !== undefined && chatScopeKey(stage.scope) === chatScopeKey(scope);
  return isHere && <StagePlace offer={stage.registerAppStageSlot} />;
}

/** Where the call shows while it belongs to the open conversation. */
export function CallStageSlot({ active }: { readonly active: boolean }) {
  const offer = useContext(CallStageContext);
  const isCovered = useContext(PaneCoveredContext);
  return active && !isCovered && offer && <StagePlace offer={offer} />;
}

function StagePlace({ offer }: { readonly offer: OfferPlace }) {
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => (place.current ? offer(place.current) : undefined), [offer]);
  return <div ref={place} className="flex-none" />;
}
