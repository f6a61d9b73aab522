// Places into which something draws that outlives the screen: a call, or a mini-app. Whoever holds it fills the contexts,
// and keeps their functions the same.
import { createContext, useContext, useEffect, useRef } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { PaneCoveredContext } from '#src/shell/gestures/pane-covered.ts';
import { chatScopeKey, useChatScope, type ChatScope } from './chat-scope.ts';

/** Offers an element to draw into until released. */
type OfferPlace = (element: HTMLElement) => Release;

export interface AppStage {
  /** The conversation whose mini-app runs. */
  readonly scope: ChatScope | undefined;
  readonly registerAppStageSlot: OfferPlace;
  /** Told of the open conversation, whose keys may be others than those that the app began with. */
  readonly refreshScope: (scope: ChatScope) => void;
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

/** Above the messages of the open conversation. */
export function StageSlots() {
  const scope = useChatScope();
  return (
    scope && (
      <>
        <CallStageSlot scope={scope} />
        <AppStageSlot scope={scope} />
      </>
    )
  );
}

interface StageSlotProps {
  readonly scope: ChatScope;
}

function AppStageSlot({ scope }: StageSlotProps) {
  const stage = useContext(AppStageContext);
  const refresh = stage?.refreshScope;
  useEffect(() => refresh?.(scope), [refresh, scope]);
  return stage && isOf(scope, stage) && <StagePlace offer={stage.registerAppStageSlot} />;
}

function CallStageSlot({ scope }: StageSlotProps) {
  const stage = useContext(CallStageContext);
  const isCovered = useContext(PaneCoveredContext);
  return stage && isOf(scope, stage) && !isCovered && <StagePlace offer={stage.registerCallStageSlot} />;
}

/** At the foot of a list of conversations. */
export function CallBarSlot() {
  const stage = useContext(CallStageContext);
  return stage && <StagePlace offer={stage.registerCallBarSlot} />;
}

const isOf = (scope: ChatScope, stage: { readonly scope: ChatScope | undefined }) =>
  stage.scope !== undefined && chatScopeKey(stage.scope) === chatScopeKey(scope);

function StagePlace({ offer }: { readonly offer: OfferPlace }) {
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => (place.current ? offer(place.current) : undefined), [offer]);
  return <div ref={place} className="flex-none" />;
}
