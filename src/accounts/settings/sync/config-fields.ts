// Determines which settings of an account are synced in which document.
import { type AppConfig, NOTIFICATION_CONFIG_KEYS } from '#src/core/config/app-config.ts';
import { isIos } from '#src/core/config/platform.ts';
import type { SettingsValues } from './merge-settings.ts';

/** Settings that are in no document stay on the device. */
const FIELDS = {
  metadata: [
    'theme',
    'customTheme',
    'appRelays',
    'broadcastRelays',
    'communityRelays',
    'preferredVoiceServer',
    'useAppRelays',
    'useUserRelays',
    'dmTypingIndicators',
    'dmsDisabled',
    'showDmRequests',
    'showDmPreviews',
    'mutedWords',
    'showRecentRailDms',
    'discoverCuration',
    'stripTrackingParams',
    'mediaProxies',
    'communityMediaAutoload',
    'communityMediaKnownHostsOnly',
    'trustedMediaHosts',
    'sendOnEnter',
    'messageHoverActions',
    'replyGestures',
    'foldSimilarMessages',
    'spamSensitivity',
    'spamExemptBridged',
    'absoluteTimestamps',
    'showDiscover',
    'currencyDisplay',
    'defaultZapMethod',
    'zapsEnabled',
    'accountStandingSeen',
  ],
  rail: ['railLayout', 'topicSubscriptions', 'definitions', 'definitionsAutoAttach'],
  notifications: NOTIFICATION_CONFIG_KEYS,
  dms: ['dmProtocol', 'pinnedDms', 'closedDms', 'acceptedDms', 'startedDms'],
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
