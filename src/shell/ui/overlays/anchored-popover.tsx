import type { ComponentProps, RefObject } from 'react';
import { Popover, PopoverAnchor, PopoverContent } from './popover.tsx';

export interface AnchoredPopoverProps extends ComponentProps<typeof PopoverContent> {
  /** What it belongs to and stands beside. */
  readonly anchor: RefObject<HTMLElement | null>;
  readonly open: boolean;
  readonly modal?: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** A popover without a trigger of its own. Most places use it as `PopoverOnDemand`. */
export const AnchoredPopover = ({ anchor, open, modal, onOpenChange, ...content }: AnchoredPopoverProps) => (
  <Popover modal={modal} open={open} onOpenChange={onOpenChange}>
    {/* Read when it opens, and by then the element is there. */}
    <PopoverAnchor virtualRef={anchor as RefObject<HTMLElement>} />
    <PopoverContent {...content} />
  </Popover>
);
