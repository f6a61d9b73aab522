import type { ComponentProps, RefObject } from 'react';
import { Popover, PopoverAnchor, PopoverContent } from './popover.tsx';

export interface AnchoredPopoverProps extends ComponentProps<typeof PopoverContent> {
  /** The element beside which the popover opens. */
  readonly anchor: RefObject<HTMLElement | null>;
  readonly open: boolean;
  readonly modal?: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** A popover without its own trigger. Usually used as `PopoverOnDemand`. */
export const AnchoredPopover = ({ anchor, open, modal, onOpenChange, ...content }: AnchoredPopoverProps) => (
  <Popover modal={modal} open={open} onOpenChange={onOpenChange}>
    {/* The ref is only read when the popover opens, when the element exists. */}
    <PopoverAnchor virtualRef={anchor as RefObject<HTMLElement>} />
    <PopoverContent {...content} />
  </Popover>
);
