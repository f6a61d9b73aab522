import { ExternalLink, GripHorizontal, X } from 'lucide-react';
import { type ReactNode, useCallback } from 'react';
import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import type { FloatingWindow } from './use-floating-window.ts';
import type { FloatingVariant } from './window-place.ts';

export interface FloatingWindowProps {
  /** Registers the element into which the stage is rendered; `null` unregisters it. */
  readonly registerSlot: (element: HTMLElement | null, variant?: FloatingVariant) => void;
  /** Opens the conversation of the call. */
  readonly onExpand?: (() => void) | undefined;
  readonly onHide: () => void;
}

interface FloatingFrameProps extends FloatingWindowProps {
  readonly variant: FloatingVariant;
  readonly window: FloatingWindow;
  readonly texts: Readonly<Record<'call' | 'resize' | 'drag' | 'returnToCall' | 'hide', MessageDescriptor>>;
  /** Additional buttons. */
  readonly children?: ReactNode;
}

/** The small window of a call. The stage is rendered into it. */
export function FloatingFrame(props: FloatingFrameProps) {
  const { variant, window, texts, registerSlot, onExpand, onHide, children } = props;
  const { formatMessage } = useAppIntl();
  const offerSlot = useCallback(
    (element: HTMLDivElement) => {
      registerSlot(element, variant);
      return () => {
        registerSlot(null, variant);
      };
    },
    [registerSlot, variant],
  );
  return (
    <section
      ref={window.ref}
      aria-label={formatMessage(texts.call)}
      style={window.style}
      className={cn(
        'fixed z-60 animate-enter touch-none overflow-hidden rounded-lg bg-popover shadow-[0_0_0_1px_var(--line-panel),0_0.5rem_1.5rem_hsl(0_0%_0%/0.35)] select-none',
      )}
    >
      <header className="flex h-8 items-center">
        <button
          type="button"
          aria-label={formatMessage(texts.resize)}
          data-tip={formatMessage(texts.resize)}
          {...window.handle('resize')}
          className="grid size-8 flex-none cursor-nwse-resize! touch-none place-items-center text-muted-foreground focus-visible:outline-offset-[-4px]"
        >
          <ResizeLines />
        </button>
        <button
          type="button"
          aria-label={formatMessage(texts.drag)}
          {...window.handle('move')}
          className="flex h-full min-w-0 flex-1 cursor-grab! touch-none items-center gap-1.5 text-xs font-medium focus-visible:outline-offset-[-4px] active:cursor-grabbing!"
        >
          <GripHorizontal className="size-4! text-muted-foreground" />
          <span className="truncate">{formatMessage(texts.call)}</span>
        </button>
        {children}
        {onExpand && (
          <IconButton label={formatMessage(texts.returnToCall)} className={FRAME_BUTTON} onClick={onExpand}>
            <ExternalLink className="size-4!" />
          </IconButton>
        )}
        <IconButton label={formatMessage(texts.hide)} className={FRAME_BUTTON} onClick={onHide}>
          <X className="size-4!" />
        </IconButton>
      </header>
      <div ref={offerSlot} />
    </section>
  );
}

export const FRAME_BUTTON = 'size-8! touch:w-10!';

const ResizeLines = () => (
  <svg aria-hidden viewBox="0 0 12 12" className="size-3" fill="none" stroke="currentColor" strokeWidth={1.25}>
    <path d="M1 11 11 1M1 7l6-6M1 3l2-2" />
  </svg>
);
