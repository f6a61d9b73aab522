import { useEffect, useLayoutEffect, useState, type RefObject } from 'react';
import { holdAwake } from '#src/core/sync/idle.ts';
import { PersistentVoiceRoom } from '../rooms/persistent-voice-room.tsx';
import { FloatingCallStage } from '../stage/floating-call-stage.tsx';
import { MobileCallPreview } from '../stage/mobile-call-preview.tsx';
import { useCallForegroundService } from '../stage/use-call-foreground-service.ts';
import type { ActiveCall } from '../types.ts';
import { controlsOf, presentationOf } from './call-controls.ts';
import type { HeldCall, HeldCallStore } from './held-call.ts';

interface OngoingCallProps {
  readonly call: ActiveCall;
  readonly held: HeldCall;
  /** The element that contains the whole page. */
  readonly shell: RefObject<HTMLElement | null>;
  readonly store: HeldCallStore;
}

/** The call's room, and its floating window while no page shows the call. */
export function OngoingCall({ call, held, shell, store }: OngoingCallProps) {
  const { barSlots, exiting, focusActiveCall, stageOpen, summary } = held;
  const { actions, placeFloating } = controlsOf(store);
  const { leaveCall, setFloatingHidden } = actions;
  const { isFloating, stageDocked } = presentationOf(held);
  const stageHost = useStageHost(stageDocked ? held.stageSlots.at(-1) : (held.desktop ?? held.mobile));
  useCallForegroundService(true, summary, leaveCall);
  useEffect(holdAwake, []);
  const window = {
    registerSlot: placeFloating,
    onExpand: focusActiveCall,
    onHide: () => setFloatingHidden(true),
  };
  return (
    <>
      <PersistentVoiceRoom
        key={callKey(call)}
        call={call}
        onLeave={leaveCall}
        slots={barSlots}
        stageHost={stageHost}
        stageOpen={stageOpen}
        exiting={exiting}
        shell={shell}
      />
      {isFloating && (
        <>
          <FloatingCallStage {...window} />
          <MobileCallPreview {...window} />
        </>
      )}
    </>
  );
}

/** A new key creates a new room: for another channel or server, or for the same channel with new keys. */
function callKey({ groupId, relayUrl, tavrine }: ActiveCall): string {
  return tavrine
    ? ['tavrine', tavrine.channel.idHex, tavrine.channel.voice.room.pk, tavrine.broker].join('|')
    : `${relayUrl}|${groupId}`;
}

/** Moves the stage's element between its positions, because mounting it anew would restart its videos. */
function useStageHost(place: HTMLElement | undefined): HTMLElement {
  const [host] = useState(() => {
    const element = document.createElement('div');
    element.style.display = 'contents';
    return element;
  });
  useLayoutEffect(() => {
    if (!place) return undefined;
    place.append(host);
    // Browsers pause videos that are removed from the document.
    for (const video of host.querySelectorAll('video')) {
      if (video.paused) video.play().catch(() => {}); // It starts with the next frame.
    }
    return () => host.remove();
  }, [host, place]);
  return host;
}
