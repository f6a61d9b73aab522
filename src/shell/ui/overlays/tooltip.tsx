import * as TooltipPrimitive from 'radix-ui/tooltip';
import { useContext, type ComponentProps } from 'react';
import { cn } from '../cn.ts';
import { floatingVars, MENU_EDGE_PX } from '../menus/menu-look.ts';
import { InsideDialogContext, usePortalContainer } from './portal-container.ts';

export { Trigger as TooltipTrigger } from 'radix-ui/tooltip';

export const Tooltip = (props: ComponentProps<typeof TooltipPrimitive.Root>) => (
  <TooltipPrimitive.Provider>
    <TooltipPrimitive.Root {...props} />
  </TooltipPrimitive.Provider>
);

/** For tooltips with rich content. An element that only needs a text uses `data-tip` instead (see `SharedTooltip`). */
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
