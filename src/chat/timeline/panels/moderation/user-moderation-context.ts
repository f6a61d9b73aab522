import { createContext } from 'react';
import type { ReportDialogProps } from '../report/report-dialog.tsx';
import type { ReportReaders } from '../report/report.ts';
import type { RolePicker } from './role-picker.ts';
import type { ModerationAction } from './types.ts';

export type AskedReport = Pick<ReportDialogProps, 'target' | 'onRemoveLocal'>;

/** What the page around lets its reader do to a person; it knows the rules of the place. */
export interface UserModerationRules {
  readonly actionsFor: (pubkey: string) => readonly ModerationAction[];
  /** Nothing when the reader may change none of the person's roles. */
  readonly rolePickerFor?: (pubkey: string) => RolePicker | undefined;
  /** Missing where reports are public, as they are without a page that knows better. */
  readonly reportTo?: ReportReaders | 'nobody';
  /** Asks for a report on the page itself, where it stays open when the message goes that it is about. */
  readonly askToReport?: (report: AskedReport) => void;
}

export const UserModerationContext = createContext<UserModerationRules | undefined>(undefined);
