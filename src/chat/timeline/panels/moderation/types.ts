import type { ComponentType, ReactNode } from 'react';
import type { MessageAction } from '../../message/types.ts';

/** What follows from an action against somebody; whoever chose it is asked first. */
export interface ModerationConfirmation {
  /** A question. */
  readonly title: string;
  readonly icon: ComponentType;
  readonly confirmLabel: string;
  readonly consequences: readonly string[];
}

/** Something that can be done to a person. */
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

/** The pieces of a menu, so that the same entries can stand in a dropdown and in a context menu. */
export interface MenuParts {
  readonly Item: ComponentType<MenuItemProps & { readonly 'aria-expanded'?: boolean }>;
  readonly CheckboxItem: ComponentType<MenuCheckboxItemProps>;
  readonly Sub: ComponentType<MenuPartProps>;
  readonly SubTrigger: ComponentType<MenuPartProps>;
  readonly SubContent: ComponentType<MenuPartProps>;
}
