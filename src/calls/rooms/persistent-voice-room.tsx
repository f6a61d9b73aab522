import { useEffect, useLayoutEffect, useRef, type ReactNode, type RefObject } from 'react';
import { createPortal } from 'react-dom';
import { useIsDesktop } from '#src/shell/gestures/use-media-query.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { useCall } from '../context.ts';
import type { ActiveCall } from '../types.ts';
import { TavrineCallRoom } from './community/tavrine-call-room.tsx';
import { prepareMediaClient } from './connection/prepare-media-client.ts';
import { DmCallRoom } from './direct/dm-call-room.tsx';
import { RelayGroupCallRoom } from './groups/relay-group-call-room.tsx';
import type { PlaceBar, PlaceStage } from './host/call-bars.tsx';

interface PersistentVoiceRoomProps {
  readonly call: ActiveCall;
  readonly onLeave: () => void;
  /** Slots at the bottom of lists, on wide screens. */
  readonly slots: readonly HTMLElement[];
  readonly stageHost: HTMLElement;
  readonly stageOpen: boolean;
  readonly exiting: boolean;
  /** The element that contains the whole page. */
  readonly shell: RefObject<HTMLElement | null>;
}

/** Positioned beside the navigation rail. */
const CARD =
  'lift fixed start-17 bottom-3 z-40 w-80 max-w-[calc(100vw-1.5rem)] rounded-lg border border-line bg-card p-3';
const BAR = 'mb-1.5 border-b border-chrome-divider px-1 pb-1.5';

/** The room of a call during its whole duration, with the positions of its bar and stage. */
export function PersistentVoiceRoom({ call, exiting, onLeave, slots, stageHost, ...props }: PersistentVoiceRoomProps) {
  const { stageDocked, stageFloating } = useCall();
  const isWide = useIsDesktop();
  useEffect(prepareMediaClient, []);

  const fade = exiting ? 'animate-[ostrel-leave_200ms_forwards]' : 'animate-enter';
  const placeBar: PlaceBar = (bar, wideBar = bar, hideWhenDocked = false) => {
    if (!isWide) {
      return (
        !(hideWhenDocked && stageDocked) && (
          <MobileCallBar shell={props.shell} className={fade}>
            {bar}
          </MobileCallBar>
        )
      );
    }
    // Hidden because it would cover the page, and the stage has the same buttons.
    if (slots.length === 0 && hideWhenDocked && (stageDocked || stageFloating)) return null;
    if (slots.length === 0) return <div className={cn(CARD, fade)}>{wideBar}</div>;
    return slots.map((slot, at) =>
      createPortal(<div className={cn(BAR, fade)}>{wideBar}</div>, slot, `call-slot-${at}`),
    );
  };
  const placeStage: PlaceStage = (stage) => createPortal(stage, stageHost, 'call-stage');
  const room = { onLeave, placeBar, placeStage, stageOpen: props.stageOpen };
  if (call.tavrine) return <TavrineCallRoom ctx={call.tavrine} {...room} />;
  if (call.dm) return <DmCallRoom ctx={call.dm} exiting={exiting} {...room} />;
  return <RelayGroupCallRoom call={call} {...room} />;
}

interface MobileCallBarProps {
  readonly shell: RefObject<HTMLElement | null>;
  readonly className: string;
  readonly children: ReactNode;
}

/** The bar at the bottom of narrow screens, which reduces the height of the page. */
function MobileCallBar({ children, className, shell }: MobileCallBarProps) {
  const bar = useRef<HTMLDivElement>(null);
  const { setCallBarHeight } = useCall();
  useLayoutEffect(() => {
    const element = bar.current;
    const page = shell.current;
    if (!element || !page) return undefined;
    const measure = () => {
      const height = element.offsetHeight;
      page.style.setProperty('--call-bar-h', `${height}px`);
      setCallBarHeight(height);
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => {
      observer.disconnect();
      page.style.removeProperty('--call-bar-h');
      setCallBarHeight(0);
    };
  }, [shell, setCallBarHeight]);
  return (
    <div
      ref={bar}
      className={cn(
        'fixed inset-x-0 bottom-0 z-40 border-t border-line bg-chrome px-3 pt-2 pb-[max(0.75rem,env(safe-area-inset-bottom))]',
        className,
      )}
    >
      {children}
    </div>
  );
}
