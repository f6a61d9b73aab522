import type { ComponentType, ReactNode } from 'react';
import type { MessageAction } from '../../message/types.ts';

/** A confirmation that names the consequences of a moderation action. */
export interface ModerationConfirmation {
  /** Phrased as a question. */
  readonly title: string;
  readonly icon: ComponentType;
  readonly confirmLabel: string;
  readonly consequences: readonly string[];
}

/** A moderation action against a person. */
export interface ModerationAction extends MessageAction {
  readonly confirm?: ModerationConfirmation;
}

interface MenuPartProps {
  readonly children?: ReactNode;
  readonly className?: string;
}

interface MenuItemProps extends MenuPartProps {
  readonly destructive?: boolean | undefined;
  readonly disabled?: boolean | undefined;
  readonly onSelect?: (event: Event) => void;
}

interface MenuCheckboxItemProps extends Omit<MenuItemProps, 'destructive'> {
  readonly checked: boolean;
  readonly onCheckedChange: (isOn: boolean) => void;
}

/** The components of a menu, so that the same entries work in dropdown and context menus. */
export interface MenuParts {
  readonly Item: ComponentType<MenuItemProps & { readonly 'aria-expanded'?: boolean }>;
  readonly CheckboxItem: ComponentType<MenuCheckboxItemProps>;
  readonly Sub: ComponentType<MenuPartProps>;
  readonly SubTrigger: ComponentType<MenuPartProps>;
  readonly SubContent: ComponentType<MenuPartProps>;
}
