// Reads stored settings field by field, so that one bad value costs one setting, not the whole record.
import { isHex64 } from '../contracts/ids.ts';
import { parseJsonObject } from '../shapes.ts';
import {
  dropped,
  either,
  flag,
  list,
  number,
  object,
  oneOf,
  optional,
  record,
  type Shape,
  text,
  url,
  valueOf,
  where,
} from '../shapes.ts';
import {
  CURRENCY_DISPLAYS,
  DEFAULT_APP_CONFIG,
  DM_PROTOCOLS,
  DM_REQUEST_PUSHES,
  MEDIA_AUTOLOADS,
  NOTIF_LEVELS,
  PAYMENT_TYPES,
  REPLY_GESTURE_MODES,
  SPAM_SENSITIVITIES,
  THEME_MODES,
  type AppConfig,
} from './app-config.ts';

/** The stored settings merged over the defaults, or `DEFAULT_APP_CONFIG` itself when the text isn't a JSON object. */
export function parseStoredAppConfig(text: string | null): AppConfig {
  const stored = parseJsonObject(text ?? '');
  return stored ? { ...DEFAULT_APP_CONFIG, ...pickAppConfigFields(stored) } : DEFAULT_APP_CONFIG;
}

/** Keeps settings of `before` that this build doesn't know: a newer build may be open in another tab. */
export function writeStoredAppConfig(config: AppConfig, before: string | null): string {
  const stored = Object.entries(parseJsonObject(before ?? '') ?? {});
  const unknown = stored.filter(([key]) => !Object.hasOwn(APP_CONFIG_SHAPES, key));
  return JSON.stringify({ ...Object.fromEntries(unknown), ...config });
}

/** The valid settings of a stored or synced record. Everything else is dropped. */
function pickAppConfigFields(stored: Readonly<Record<string, unknown>>): Partial<AppConfig> {
  const entries = Object.entries(APP_CONFIG_SHAPES).flatMap(([key, shape]) => {
    const value = Object.hasOwn(stored, key) ? valueOf<unknown>(shape, stored[key]) : undefined;
    return value === undefined ? [] : [[key, value] as const];
  });
  return Object.fromEntries(entries);
}

const texts = list(text);
const HSL_TRIPLET = /^\d+(\.\d+)?\s+\d+(\.\d+)?%\s+\d+(\.\d+)?%$/;
/** Such as "228 20% 10%". */
const hsl = where(text, (value) => HSL_TRIPLET.test(value));
const themeFont = object({
  family: where(text, ({ length }) => length >= 1 && length <= 100),
  url: optional(url),
});
const customTheme = object({
  title: optional(text),
  colors: object({ background: hsl, text: hsl, primary: hsl }),
  font: dropped(themeFont),
  titleFont: dropped(themeFont),
  background: dropped(
    object({
      url: url,
      mode: optional(oneOf('cover', 'tile')),
      mimeType: optional(text),
      dimensions: optional(text),
      blurhash: optional(text),
    }),
  ),
  source: dropped(object({ pubkey: where(text, isHex64), identifier: optional(text) })),
});

/** The shape of every setting, in storage and in synced documents. */
export const APP_CONFIG_SHAPES: { readonly [Key in keyof AppConfig]-?: Shape<AppConfig[Key]> } = {
  theme: oneOf(...THEME_MODES),
  customTheme,
  railLayout: list(
    either(
      object({ type: oneOf('item'), key: text }),
      object({ type: oneOf('folder'), id: text, name: text, keys: texts }),
    ),
  ),
  railOpenFolders: texts,
  collapsedChannelCategories: record(texts),
  memberListVisible: flag,
  channelListWidth: number,
  memberListWidth: number,
  threadPanelWidth: number,
  appRelays: texts,
  broadcastRelays: texts,
  communityRelays: texts,
  searchRelays: texts,
  preferredVoiceServer: text,
  automaticSettingsSync: flag,
  useAppRelays: flag,
  useUserRelays: flag,
  relayMetadata: object({
    relays: list(object({ url: text, read: flag, write: flag })),
    updatedAt: number,
    eventId: optional(text),
    pubkey: optional(text),
  }),
  dmRelays: texts,
  blossomServerMetadata: object({ servers: texts, updatedAt: number, eventId: optional(text) }),
  lastChannelByServer: record(text),
  mutedCommunities: texts,
  mutedChannels: texts,
  notifLevels: record(oneOf(...NOTIF_LEVELS)),
  pushPrefs: object({
    mentions: flag,
    reactions: flag,
    replies: flag,
    directMessages: flag,
    allGroupMessages: flag,
    dmRequests: oneOf(...DM_REQUEST_PUSHES),
  }),
  dmProtocol: record(oneOf(...DM_PROTOCOLS)),
  dmTypingIndicators: flag,
  dmsDisabled: flag,
  pinnedDms: texts,
  topicSubscriptions: texts,
  definitions: texts,
  definitionsAutoAttach: flag,
  closedDms: record(object({ eventId: optional(text), createdAt: number })),
  acceptedDms: texts,
  startedDms: texts,
  showDmRequests: flag,
  showDmPreviews: flag,
  mutedWords: texts,
  showRecentRailDms: flag,
  discoverCuration: text,
  discoverUnfiltered: flag,
  stripTrackingParams: flag,
  mediaProxies: texts,
  communityMediaAutoload: oneOf(...MEDIA_AUTOLOADS),
  communityMediaKnownHostsOnly: flag,
  trustedMediaHosts: texts,
  sendOnEnter: object({ touch: optional(flag), desktop: optional(flag) }),
  messageHoverActions: flag,
  replyGestures: oneOf(...REPLY_GESTURE_MODES),
  foldSimilarMessages: flag,
  spamSensitivity: oneOf(...SPAM_SENSITIVITIES),
  spamExemptBridged: flag,
  absoluteTimestamps: flag,
  showDiscover: flag,
  currencyDisplay: oneOf(...CURRENCY_DISPLAYS),
  defaultZapMethod: oneOf(...PAYMENT_TYPES),
  zapsEnabled: flag,
  accountStandingSeen: flag,
  powDifficulty: where(number, (bits) => Number.isInteger(bits) && bits >= 0 && bits <= 32),
  meshIncognito: flag,
  meshEnabled: flag,
  androidBackLeavesApp: flag,
};
