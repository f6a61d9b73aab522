import { ChevronDown, type LucideIcon } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useIsMobile } from '#src/shell/gestures/use-media-query.ts';
import { cn } from '#src/shell/ui/cn.ts';
import {
  DropdownMenuCheckboxItem,
  DropdownMenuItem,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
} from '#src/shell/ui/menus/dropdown-menu.tsx';
import { showWhole } from '#src/shell/ui/focus/show-whole.ts';
import type { MenuParts } from './types.ts';

export const DROPDOWN_PARTS: MenuParts = {
  CheckboxItem: DropdownMenuCheckboxItem,
  Item: DropdownMenuItem,
  Sub: DropdownMenuSub,
  SubTrigger: DropdownMenuSubTrigger,
  SubContent: DropdownMenuSubContent,
};

export interface MenuSectionProps {
  readonly parts: MenuParts;
  readonly icon: LucideIcon;
  readonly label: string;
  /** Sets the width of the submenu. */
  readonly className: string;
  readonly children: ReactNode;
}

/** A submenu. Narrow windows have no room beside the menu, so it expands in place there. */
export function MenuSection({ parts, icon: Icon, label, className, children }: MenuSectionProps) {
  const { Item, Sub, SubContent, SubTrigger } = parts;
  const isMobile = useIsMobile();
  const [isExpanded, setIsExpanded] = useState(false);
  if (!isMobile) {
    return (
      <Sub>
        <SubTrigger>
          <Icon aria-hidden />
          {label}
        </SubTrigger>
        <SubContent className={className}>{children}</SubContent>
      </Sub>
    );
  }
  const toggle = (event: Event) => {
    event.preventDefault(); // keeps the menu open
    setIsExpanded(!isExpanded);
  };
  return (
    <>
      <Item aria-expanded={isExpanded} onSelect={toggle}>
        <Icon aria-hidden />
        {label}
        <ChevronDown
          aria-hidden
          className={cn('ms-auto size-3.5! stroke-2 transition-transform', isExpanded && 'rotate-180')}
        />
      </Item>
      {isExpanded && (
        <div ref={showWhole} className="ps-6">
          {children}
        </div>
      )}
    </>
  );
}
