'use no memo';

import { useRef, useState, type ComponentProps, type ReactNode } from 'react';
import type { AnchoredPopoverProps } from './anchored-popover.tsx';
import { AskedPart } from '../parts/asked-part.tsx';
import { lazyPart } from '../parts/lazy-part.tsx';

const AnchoredPopover = lazyPart('page', async () => (await import('./anchored-popover.tsx')).AnchoredPopover);

/**
 * An `AnchoredPopover` whose code is loaded when the first one opens. Mount it only when it opens; it may stay mounted
 * afterwards.
 */
export const PopoverOnDemand = (props: AnchoredPopoverProps) => (
  <AskedPart onFailure={() => props.onOpenChange(false)}>
    <AnchoredPopover {...props} />
  </AskedPart>
);

export interface PopoverButtonProps extends ComponentProps<'button'> {
  readonly card: Omit<AnchoredPopoverProps, 'anchor' | 'open' | 'onOpenChange'>;
  readonly children: ReactNode;
}

/** A button that opens a popover. Until it is first pressed, only the button is rendered. */
export function PopoverButton({ card, ...props }: PopoverButtonProps) {
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setIsOpen] = useState<boolean>();
  return (
    <>
      <button
        ref={button}
        type="button"
        aria-haspopup="dialog"
        aria-expanded={isOpen === true}
        onClick={() => setIsOpen(!isOpen)}
        {...props}
      />
      {isOpen !== undefined && (
        <PopoverOnDemand
          {...card}
          anchor={button}
          open={isOpen}
          onOpenChange={setIsOpen}
          // Pressing the button toggles the popover, so it doesn't count as a press outside.
          onInteractOutside={(event) => button.current?.contains(event.target as Node) && event.preventDefault()}
          onCloseAutoFocus={(event) => {
            event.preventDefault();
            // Keeps the focus where the user has moved it.
            if (document.activeElement === document.body) button.current?.focus({ preventScroll: true });
          }}
        />
      )}
    </>
  );
}
