import { createContext } from 'react';
import type { RolePicker } from './role-picker.ts';
import type { ModerationAction } from './types.ts';

/** What the page around lets its reader do to a person; it knows the rules of the place. */
export interface UserModerationRules {
  readonly actionsFor: (pubkey: string) => readonly ModerationAction[];
  /** Nothing when the reader may change none of the person's roles. */
  readonly rolePickerFor?: (pubkey: string) => RolePicker | undefined;
}

export const UserModerationContext = createContext<UserModerationRules | undefined>(undefined);
