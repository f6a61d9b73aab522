// Determines which settings of an account are synced in which document.
import {
  type AppConfig,
  DM_CONFIG_KEYS,
  NOTIFICATION_CONFIG_KEYS,
  RAIL_CONFIG_KEYS,
  SYNCED_CONFIG_KEYS,
} from '#src/core/config/app-config.ts';
import { isIos } from '#src/core/config/platform.ts';
import type { SettingsValues } from './merge-settings.ts';

const FIELDS = {
  metadata: SYNCED_CONFIG_KEYS,
  rail: RAIL_CONFIG_KEYS,
  notifications: NOTIFICATION_CONFIG_KEYS,
  dms: DM_CONFIG_KEYS,
} as const satisfies Record<string, readonly (keyof AppConfig)[]>;

export type ConfigDocName = keyof typeof FIELDS;
export const CONFIG_DOC_NAMES = Object.keys(FIELDS) as readonly ConfigDocName[];

const THEME_FIELDS: readonly string[] = ['theme', 'customTheme'] satisfies (keyof AppConfig)[];
export const isOfTheme = (field: string): boolean => THEME_FIELDS.includes(field);

/** Set by the app itself while the user looks around. */
const NOTED_FIELDS: readonly string[] = ['accountStandingSeen', 'startedDms'] satisfies (keyof AppConfig)[];
export const isNotedByItself = (field: string): boolean => NOTED_FIELDS.includes(field);

/** The settings that go into a document, in the form in which they are read back. */
export function pickDocFields(config: SettingsValues, name: ConfigDocName): SettingsValues {
  const fields: readonly (keyof AppConfig)[] = FIELDS[name];
  // On iOS the value of `zapsEnabled` isn't the user's choice.
  const chosen = fields.filter((field) => config[field] !== undefined && !(field === 'zapsEnabled' && isIos()));
  return JSON.parse(
    JSON.stringify(Object.fromEntries(chosen.map((field) => [field, config[field]]))),
  ) as SettingsValues;
}
