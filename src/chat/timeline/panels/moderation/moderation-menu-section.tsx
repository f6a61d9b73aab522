import { ChevronDown, Shield } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsMobile } from '#src/shell/gestures/use-media-query.ts';
import { cn } from '#src/shell/ui/cn.ts';
import type { MenuParts, ModerationAction } from './types.ts';

const MODERATION = messageDescriptor({ id: 'moderationMenuSection.moderation', defaultMessage: 'Moderation' });

export interface ModerationMenuSectionProps {
  readonly parts: MenuParts;
  readonly label?: string;
  readonly children: ReactNode;
}

/** A menu inside a menu. A narrow window has no room beside the first one, so it unfolds there. */
export function ModerationMenuSection({ parts, label, children }: ModerationMenuSectionProps) {
  const { Item, Sub, SubContent, SubTrigger } = parts;
  const { formatMessage } = useAppIntl();
  const isMobile = useIsMobile();
  const [isExpanded, setIsExpanded] = useState(false);
  const name = label ?? formatMessage(MODERATION);
  if (!isMobile) {
    return (
      <Sub>
        <SubTrigger>
          <Shield aria-hidden />
          {name}
        </SubTrigger>
        <SubContent className="w-56">{children}</SubContent>
      </Sub>
    );
  }
  const toggle = (event: Event) => {
    event.preventDefault(); // the menu stays open
    setIsExpanded(!isExpanded);
  };
  return (
    <>
      <Item aria-expanded={isExpanded} onSelect={toggle}>
        <Shield aria-hidden />
        {name}
        <ChevronDown
          aria-hidden
          className={cn('ms-auto size-3.5! stroke-2 transition-transform', isExpanded && 'rotate-180')}
        />
      </Item>
      {isExpanded && <div className="ps-6">{children}</div>}
    </>
  );
}

export interface ModerationActionsMenuProps {
  readonly parts: MenuParts;
  readonly actions: readonly ModerationAction[];
  /** Called first, to close what the menu stands in. */
  readonly onBeforeSelect?: () => void;
}

/** What can be done to a person; nothing when that is nothing. */
export function ModerationActionsMenu({ parts, actions, onBeforeSelect }: ModerationActionsMenuProps) {
  const { Item } = parts;
  if (actions.length === 0) return null;
  return (
    <ModerationMenuSection parts={parts}>
      {actions.map(({ id, label, icon: Icon, destructive, disabled, onSelect }) => (
        <Item
          key={id}
          destructive={destructive}
          disabled={disabled}
          onSelect={() => {
            onBeforeSelect?.();
            onSelect();
          }}
        >
          {Icon && <Icon />}
          {label}
        </Item>
      ))}
    </ModerationMenuSection>
  );
}
