import * as DialogPrimitive from 'radix-ui/dialog';
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { cn } from '#src/shell/ui/cn.ts';
import { useFocusReturn } from '#src/shell/ui/focus/focus-return.ts';
import { InsideDialogContext, usePortalContainer } from '#src/shell/ui/overlays/portal-container.ts';
import { useOpeningGuard } from '#src/shell/ui/overlays/use-opening-guard.ts';
import { CLOSE_MS, SETTLE_MS, SheetMotion } from './sheet-motion.ts';

export interface BottomSheetProps {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
  /** The sheet fills the screen; otherwise a little more than half of it. */
  readonly expanded: boolean;
  readonly onExpandedChange: (expanded: boolean) => void;
  /** The accessible name. */
  readonly title: string;
  readonly children: ReactNode;
}

/**
 * A sheet that can be dragged between three positions: half open, fully open and closed. The rules are in
 * `SheetMotion`.
 */
export function BottomSheet(props: BottomSheetProps) {
  const [isThere, setThere] = useState(props.open);
  if (props.open && !isThere) setThere(true);
  return isThere && <MountedSheet {...props} onGone={() => setThere(false)} />;
}

function MountedSheet({
  open,
  onOpenChange,
  expanded,
  onExpandedChange,
  title,
  children,
  onGone,
}: BottomSheetProps & { readonly onGone: () => void }) {
  const container = usePortalContainer();
  const panel = useRef<HTMLDivElement>(null);
  const overlay = useRef<HTMLDivElement>(null);
  const [motion, setMotion] = useState<SheetMotion>();
  const isOpening = useOpeningGuard(open);
  const giveFocusBack = useFocusReturn();
  const gone = useEffectEvent(onGone);
  const resting = expanded ? 'full' : 'peek';

  useLayoutEffect(() => {
    if (!panel.current || !overlay.current) return undefined;
    const created = new SheetMotion(panel.current, overlay.current);
    setMotion(created);
    return () => created.stop();
  }, []);
  useLayoutEffect(() => {
    if (open) motion?.glide(resting, SETTLE_MS);
    else motion?.glide('closed', CLOSE_MS, () => gone());
  }, [motion, open, resting]);

  const settle = useEffectEvent((snap: 'peek' | 'full' | 'closed') => {
    if (snap === 'closed') return onOpenChange(false);
    motion?.glide(snap, SETTLE_MS);
    if ((snap === 'full') !== expanded) onExpandedChange(snap === 'full');
  });
  const fit = useEffectEvent(() => motion?.fit(resting));
  useEffect(() => {
    if (!open || !motion) return undefined;
    const release = motion.followTouches((snap) => settle(snap));
    const onResize = () => fit();
    window.addEventListener('resize', onResize);
    return () => {
      release();
      window.removeEventListener('resize', onResize);
    };
  }, [motion, open]);

  return (
    <DialogPrimitive.Root open onOpenChange={(isOpen) => !isOpen && onOpenChange(false)}>
      <DialogPrimitive.Portal container={container}>
        <DialogPrimitive.Overlay
          ref={overlay}
          className={cn('fixed inset-0 z-250 bg-black', !open && 'pointer-events-none!')}
        />
        <DialogPrimitive.Content
          ref={panel}
          aria-describedby={undefined}
          tabIndex={-1}
          className={cn(
            'fixed inset-x-0 top-[env(safe-area-inset-top)] bottom-0 z-250 flex touch-surface flex-col overflow-hidden rounded-t-lg border-t border-line bg-chrome outline-none will-change-transform',
            !open && 'pointer-events-none!',
          )}
          onOpenAutoFocus={(event) => {
            event.preventDefault();
            panel.current?.focus({ preventScroll: true });
          }}
          onCloseAutoFocus={giveFocusBack}
          onPointerDownOutside={(event) => {
            event.preventDefault();
            if (event.target === overlay.current && !isOpening()) onOpenChange(false);
          }}
          onInteractOutside={(event) => event.preventDefault()}
          // React events in a portal would bubble to the component that opened the sheet.
          onClick={(event) => event.stopPropagation()}
        >
          <DialogPrimitive.Title className="sr-only">{title}</DialogPrimitive.Title>
          <InsideDialogContext value>{children}</InsideDialogContext>
        </DialogPrimitive.Content>
      </DialogPrimitive.Portal>
    </DialogPrimitive.Root>
  );
}
