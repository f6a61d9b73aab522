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
    <PopoverAnchor virtualRef={placeRefOf(anchor)} />
    <PopoverContent {...content} />
  </Popover>
);

/** The ref is only read when the popover opens, when the element exists. */
const placeRefOf = (anchor: RefObject<HTMLElement | null>) =>
  ({
    get current() {
      return anchor.current && placeOf(anchor.current);
    },
  }) as RefObject<Place>;

interface Place {
  readonly getBoundingClientRect: () => DOMRect;
  /** The popover follows when the element or the page around it moves. */
  readonly contextElement: HTMLElement;
}

const places = new WeakMap<HTMLElement, Place>();

/**
 * If the element is removed, the popover stays where it is. For example, a member whose card is open can move to another
 * group of the list.
 */
function placeOf(contextElement: HTMLElement): Place {
  const known = places.get(contextElement);
  if (known) return known;
  let rect = contextElement.getBoundingClientRect();
  const getBoundingClientRect = () => {
    if (contextElement.isConnected) rect = contextElement.getBoundingClientRect();
    return rect;
  };
  const place = { contextElement, getBoundingClientRect };
  places.set(contextElement, place);
  return place;
}
