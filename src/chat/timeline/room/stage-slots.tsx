// The elements into which calls and mini-apps render.
import { useContext, useEffect, useRef } from 'react';
import { PaneCoveredContext } from '#src/shell/gestures/pane-covered.ts';
import { useIsSettingsOverlayOpen } from '#src/shell/routes/overlays.ts';
import { chatScopeKey, useChatScope, type ChatScope } from './chat-scope.ts';
import { AppStageContext, CallStageContext, type OfferPlace } from './stage-contexts.ts';

/** Placed above the messages of the open conversation. */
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
  return stage && isOf(scope, stage) && <StagePlace offer={stage.registerAppStageSlot} />;
}

function CallStageSlot({ scope }: StageSlotProps) {
  const stage = useContext(CallStageContext);
  const isAside = useContext(PaneCoveredContext);
  const isCovered = useIsSettingsOverlayOpen() || isAside;
  return stage && isOf(scope, stage) && !isCovered && <StagePlace offer={stage.registerCallStageSlot} />;
}

/** Placed at the foot of a list of conversations. */
export function CallBarSlot() {
  const stage = useContext(CallStageContext);
  const isCovered = useIsSettingsOverlayOpen();
  return stage && !isCovered && <StagePlace offer={stage.registerCallBarSlot} />;
}

const isOf = (scope: ChatScope, stage: { readonly scope: ChatScope | undefined }) =>
  stage.scope !== undefined && chatScopeKey(stage.scope) === chatScopeKey(scope);

function StagePlace({ offer }: { readonly offer: OfferPlace }) {
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => (place.current ? offer(place.current) : undefined), [offer]);
  return <div ref={place} className="flex-none" />;
}
