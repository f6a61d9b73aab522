'use no memo';

import { useLayoutEffect, type RefObject } from 'react';
import { leaveFocusTo } from '#src/shell/ui/focus/focus-return.ts';
import { PopoverOnDemand } from '#src/shell/ui/overlays/popover-on-demand.tsx';
import { EVENT_ID } from '../../dom-attributes.ts';
import { ReactionCard, type ReactionCardProps } from './reaction-card.tsx';
import { useReactionCard } from './use-reaction-card.ts';

export interface ReactionPopoverProps extends ReactionCardProps {
  readonly pill: RefObject<HTMLButtonElement | null>;
  readonly label: string;
  /** The event on the pill that caused this component to be mounted. */
  readonly call: Event;
}

/** Opens beside a pill while the pointer or focus stays on it, and shows who reacted. */
export function ReactionPopover({ pill, label, call, ...reaction }: ReactionPopoverProps) {
  // If the user removes the only reaction, the pill disappears and the focus moves to the message.
  useLayoutEffect(() => {
    const element = pill.current;
    const row = element?.closest<HTMLElement>(`[${EVENT_ID}]`);
    return () => {
      if (element && row) leaveFocusTo(element, row);
    };
  }, [pill]);
  const { open, card, close, onEscape, cardHandlers } = useReactionCard(pill, call);
  if (!open) return null;
  return (
    <PopoverOnDemand
      open
      // Opened by focus, it must leave the page to screen readers.
      modal={pill.current?.matches(':focus-visible') ? false : undefined}
      onOpenChange={(next) => !next && close()}
      anchor={pill}
      ref={card}
      side="top"
      align="start"
      sideOffset={8}
      className="w-64 p-0"
      aria-label={label}
      {...cardHandlers}
      onOpenAutoFocus={(event) => event.preventDefault()}
      onCloseAutoFocus={(event) => event.preventDefault()}
      onEscapeKeyDown={onEscape}
      onInteractOutside={(event) => pill.current?.contains(event.target as Node) && event.preventDefault()}
    >
      <ReactionCard {...reaction} />
    </PopoverOnDemand>
  );
}
