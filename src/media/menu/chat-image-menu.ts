// A message has one context menu and one action sheet. The media inside it puts its own entries on top of them.
import { createContext, useContext, type ComponentType } from 'react';

export interface MenuAction {
  readonly id: string;
  readonly label: string;
  readonly icon?: ComponentType<{ readonly className?: string }>;
  readonly onSelect: () => void;
  /** A line goes before it. */
  readonly groupStart?: boolean;
}

export interface ChatImageMenu {
  /** The message is used with a finger. */
  readonly isTouch: boolean;
  /** Opens the message's action sheet with these on top. */
  openSheet(actions: readonly MenuAction[]): void;
  /** Puts these on top of the message's context menu the next time it opens. */
  stage(actions: readonly MenuAction[] | undefined): void;
}

/** Filled by each message; nothing outside one. */
export const ChatImageMenuContext = createContext<ChatImageMenu | undefined>(undefined);

export const useChatImageMenu = (): ChatImageMenu | undefined => useContext(ChatImageMenuContext);

/** A message's own entries below those that its content has staged. */
export function mergeStagedActions<Action extends MenuAction>(
  staged: readonly MenuAction[] | undefined,
  actions: readonly Action[],
): readonly (Action | MenuAction)[] {
  const [first, ...others] = actions;
  if (!staged?.length || !first) return staged?.length ? staged : actions;
  return [...staged, { ...first, groupStart: true }, ...others];
}
