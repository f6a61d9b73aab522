import { createContext } from 'react';
import type { ReportDialogProps } from '../report/report-dialog.tsx';
import type { ReportReaders } from '../report/report.ts';
import type { RolePicker } from './role-picker.ts';
import type { ModerationAction } from './types.ts';

export type AskedReport = Pick<ReportDialogProps, 'target' | 'onRemoveLocal'>;

/** What the current page lets the user do to a person, according to the rules of the community or group. */
export interface UserModerationRules {
  readonly actionsFor: (pubkey: string) => readonly ModerationAction[];
  /** `undefined` if the user can't change any of the person's roles. */
  readonly rolePickerFor?: (pubkey: string) => RolePicker | undefined;
  /** Undefined if reports are public, which is the default. */
  readonly reportTo?: ReportReaders | 'nobody';
  /** Opens the report dialog on the page itself, so that it stays open when the reported message is removed. */
  readonly askToReport?: (report: AskedReport) => void;
}

export const UserModerationContext = createContext<UserModerationRules | undefined>(undefined);
