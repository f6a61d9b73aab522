import * as TooltipPrimitive from 'radix-ui/tooltip';
import { useContext, type ComponentProps } from 'react';
import { cn } from './cn.ts';
import { InsideDialogContext } from './dialog.tsx';
import { floatingVars, MENU_EDGE_PX } from './menu-look.ts';
import { usePortalContainer } from './portal-container.ts';

export {
  Root as Tooltip,
  Trigger as TooltipTrigger,
} from 'radix-ui/tooltip';

/** For more than a name: an element that only needs one takes `data-tip` (see `TooltipProvider`). */
export function TooltipContent({ className, style, ...props }: ComponentProps<typeof TooltipPrimitive.Content>) {
  const container = usePortalContainer();
  const insideDialog = useContext(InsideDialogContext);
  return (
    <TooltipPrimitive.Portal container={container}>
      <TooltipPrimitive.Content
        sideOffset={4}
        collisionPadding={MENU_EDGE_PX}
        className={cn('tooltip floating cut frame', insideDialog ? 'z-255' : 'z-200', className)}
        style={{ ...floatingVars('tooltip'), ...style }}
        {...props}
      />
    </TooltipPrimitive.Portal>
  );
}
