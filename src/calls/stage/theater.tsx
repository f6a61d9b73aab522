import * as DialogPrimitive from 'radix-ui/dialog';
import { type CSSProperties, type ReactNode, useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useBackClosableState } from '#src/shell/gestures/use-back-closable-state.ts';
import { useCover } from '#src/shell/gestures/covers.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { useFocusReturn } from '#src/shell/ui/focus/focus-return.ts';
import {
  InsideDialogContext,
  PortalContainerContext,
  usePortalContainer,
} from '#src/shell/ui/overlays/portal-container.ts';
import { RecordingIndicator } from '../recorder/recording-indicator.tsx';
import { CallControlsBar } from './call-controls-bar.tsx';
import { useSelfHidingControls } from './fullscreen/use-self-hiding-controls.ts';
import { FULLSCREEN_CONTROLS } from './fullscreen/watch-activity.ts';

const MESSAGES = messageDescriptorMap({
  call: { id: 'callStage.call', defaultMessage: 'Call' },
});

export interface TheaterProps {
  readonly onClose: () => void;
  readonly children: ReactNode;
}

/** Shows the call over the whole window. Escape and Back close it, and menus open inside it. */
export function Theater({ onClose, children }: TheaterProps) {
  const { formatMessage } = useAppIntl();
  const [dialog, setDialog] = useState<HTMLElement | null>(null);
  const giveFocusBack = useFocusReturn();
  useCover();
  useBackClosableState({ open: true, onOpenChange: () => onClose() });
  return (
    <DialogPrimitive.Root open onOpenChange={(open) => !open && onClose()}>
      <DialogPrimitive.Portal>
        <DialogPrimitive.Content
          ref={setDialog}
          aria-describedby={undefined}
          className="fixed inset-0 z-200 animate-[ostrel-fade_200ms] overflow-hidden bg-chrome-deep outline-none"
          onOpenAutoFocus={(event) => {
            // Focuses the stage itself, so that no button looks selected.
            event.preventDefault();
            (event.currentTarget as HTMLElement).focus({ preventScroll: true });
          }}
          onCloseAutoFocus={giveFocusBack}
          onInteractOutside={(event) => event.preventDefault()}
        >
          <DialogPrimitive.Title className="sr-only">{formatMessage(MESSAGES.call)}</DialogPrimitive.Title>
          <PortalContainerContext value={dialog}>
            <InsideDialogContext value>{children}</InsideDialogContext>
          </PortalContainerContext>
        </DialogPrimitive.Content>
      </DialogPrimitive.Portal>
    </DialogPrimitive.Root>
  );
}

const EDGE_TO_EDGE = { '--radius': '0px' } as CSSProperties;
/** Makes room for the controls: what stands at the edges of a video moves aside. */
const WITH_CONTROLS = {
  ...EDGE_TO_EDGE,
  '--controls-room': 'calc(4rem + env(safe-area-inset-bottom))',
  '--header-room': 'calc(3rem + env(safe-area-inset-top))',
} as CSSProperties;

interface TheaterPicturesProps {
  readonly header: ReactNode;
  /** Height of the strip of tiles at the lower edge that the controls must not cover, in pixels. */
  readonly stripHeight: number;
  readonly children: ReactNode;
}

/**
 * Video that fills the theater up to all edges. The header and the controls over it disappear while the user only
 * watches.
 */
export function TheaterPictures({ header, stripHeight, children }: TheaterPicturesProps) {
  const hasControls = useSelfHidingControls(usePortalContainer(), true);
  const fade = cn('absolute z-10 transition-opacity', !hasControls && 'pointer-events-none opacity-0');
  return (
    <div
      data-resting={hasControls ? undefined : ''}
      className={cn('group/theater relative flex size-full flex-col', !hasControls && 'cursor-none')}
      style={hasControls ? WITH_CONTROLS : EDGE_TO_EDGE}
    >
      {children}
      <div className={cn(fade, 'top-[calc(0.5rem+env(safe-area-inset-top))] right-2 [--radius:0.75rem]')}>{header}</div>
      {!hasControls && (
        <RecordingIndicator className="pointer-events-none absolute! top-[calc(0.5rem+env(safe-area-inset-top))] right-2 z-10 bg-popover!" />
      )}
      <div
        {...{ [FULLSCREEN_CONTROLS]: '' }}
        className={cn(fade, 'inset-x-0 flex justify-center [--radius:0.75rem]')}
        style={{ bottom: `calc(0.75rem + ${stripHeight}px + env(safe-area-inset-bottom))` }}
      >
        <CallControlsBar isFloating />
      </div>
    </div>
  );
}
