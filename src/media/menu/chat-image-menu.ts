// Each message has a context menu and an action sheet. Media in the message adds its own entries at the top.
import { createContext, useContext, type ComponentType } from 'react';

export interface MenuAction {
  readonly id: string;
  readonly label: string;
  readonly icon?: ComponentType<{ readonly className?: string }>;
  readonly onSelect: () => void;
  /** Whether there is a line above it. */
  readonly groupStart?: boolean;
}

export interface ChatImageMenu {
  /** Whether the message is used by touch. */
  readonly isTouch: boolean;
  /** Opens the message's action sheet, with these entries at the top. */
  openSheet(actions: readonly MenuAction[]): void;
  /** Adds these entries at the top of the message's context menu, the next time it opens. */
  stage(actions: readonly MenuAction[] | undefined): void;
}

/** Provided by each message. Undefined elsewhere. */
export const ChatImageMenuContext = createContext<ChatImageMenu | undefined>(undefined);

export const useChatImageMenu = (): ChatImageMenu | undefined => useContext(ChatImageMenuContext);

/** The staged entries, followed by the message's own. */
export function mergeStagedActions<Action extends MenuAction>(
  staged: readonly MenuAction[] | undefined,
  actions: readonly Action[],
): readonly (Action | MenuAction)[] {
  const [first, ...others] = actions;
  if (!staged?.length || !first) return staged?.length ? staged : actions;
  return [...staged, { ...first, groupStart: true }, ...others];
}
