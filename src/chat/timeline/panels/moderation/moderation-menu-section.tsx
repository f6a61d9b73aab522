import { Shield } from 'lucide-react';
import type { ReactNode } from 'react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { MenuSection } from './menu-section.tsx';
import type { MenuParts, ModerationAction } from './types.ts';
import { useFirstActions } from './use-first-actions.ts';

const MODERATION = messageDescriptor({ id: 'moderationMenuSection.moderation', defaultMessage: 'Moderation' });

export interface ModerationMenuSectionProps {
  readonly parts: MenuParts;
  readonly children: ReactNode;
}

export function ModerationMenuSection({ parts, children }: ModerationMenuSectionProps) {
  const { formatMessage } = useAppIntl();
  return (
    <MenuSection parts={parts} icon={Shield} label={formatMessage(MODERATION)} className="w-56">
      {children}
    </MenuSection>
  );
}

export interface ModerationActionsMenuProps {
  readonly parts: MenuParts;
  readonly actions: readonly ModerationAction[];
  /** Called before the action, for instance to close the surrounding popup. */
  readonly onBeforeSelect?: () => void;
}

/** The moderation submenu for a person. Renders nothing if there are no actions. */
export function ModerationActionsMenu(props: ModerationActionsMenuProps) {
  if (props.actions.length === 0) return null;
  return (
    <ModerationMenuSection parts={props.parts}>
      <ModerationItems {...props} />
    </ModerationMenuSection>
  );
}

/** Only mounted while the submenu is open. */
function ModerationItems({ parts: { Item }, actions, onBeforeSelect }: ModerationActionsMenuProps) {
  return useFirstActions(actions).map(({ id, label, icon: Icon, destructive, disabled, onSelect }) => (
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
  ));
}
