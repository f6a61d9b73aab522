import { useId, type ReactNode } from 'react';
import type { AppConfig } from '#src/core/config/app-config.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { Switch } from '../inputs/switch.tsx';
import { SettingsRow, type SettingsRowProps } from './settings-row.tsx';

type LabelledRow = Pick<SettingsRowProps, 'description' | 'info' | 'icon' | 'tone' | 'className'> & {
  readonly label: string;
};

export interface SwitchRowProps extends LabelledRow {
  readonly checked: boolean;
  readonly onCheckedChange: (checked: boolean) => void;
  readonly disabled?: boolean | undefined;
  /** Shown before the switch. */
  readonly children?: ReactNode;
}

/** A settings row that toggles a switch wherever it is pressed. */
export function SwitchRow({ checked, onCheckedChange, disabled, children, ...row }: SwitchRowProps) {
  const id = useId();
  return (
    <SettingsRow {...row} controlId={id}>
      {children}
      <Switch {...{ id, checked, onCheckedChange, disabled }} aria-describedby={`${id}-hint`} />
    </SettingsRow>
  );
}

/** The names of all boolean settings. */
export type SwitchSetting = {
  readonly [Name in keyof AppConfig]-?: AppConfig[Name] extends boolean ? Name : never;
}[keyof AppConfig];

export interface SettingSwitchRowProps extends LabelledRow {
  readonly setting: SwitchSetting;
}

/** The same for a setting of the account. */
export function SettingSwitchRow({ setting, ...row }: SettingSwitchRowProps) {
  const { updateConfig } = useAppContext();
  return (
    <SwitchRow
      {...row}
      checked={useSetting(setting)}
      onCheckedChange={(isOn) => updateConfig((current) => ({ ...current, [setting]: isOn }))}
    />
  );
}
