import type { ComponentProps } from 'react';
import { useMediaQuery } from '../../gestures/use-media-query.ts';
import { useFocusReturn } from '../focus/focus-return.ts';
import type { MenuPoint } from '../menus/point-menu.tsx';
import { Popover, PopoverAnchor, PopoverContent } from './popover.tsx';

export interface PopoverAtPointProps extends ComponentProps<typeof PopoverContent> {
  /** Of the window. */
  readonly point: MenuPoint;
  readonly modal?: boolean;
  readonly onClose: () => void;
}

/** A popover that opens where a context menu would. Mount it when it opens. */
export const PopoverAtPoint = ({ point, modal, onClose, ...content }: PopoverAtPointProps) => (
  <Popover open modal={modal} onOpenChange={(open) => !open && onClose()}>
    <PopoverAnchor asChild>
      <span aria-hidden className="pointer-events-none fixed size-0" style={{ left: point.x, top: point.y }} />
    </PopoverAnchor>
    <PopoverContent
      // Beside a finger in the middle of a phone there is no room for it.
      side={useMediaQuery('(max-width: 599px)') ? 'bottom' : 'right'}
      align="start"
      sideOffset={2}
      onCloseAutoFocus={useFocusReturn()}
      {...content}
    />
  </Popover>
);
