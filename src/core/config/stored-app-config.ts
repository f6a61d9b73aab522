// Reads stored settings field by field: one bad value costs one setting, never the record.
import * as z from 'zod/mini';
import { catch as withFallback } from 'zod/mini';
import { parseJsonObject } from '../local-storage.ts';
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

/** The account's settings over the defaults. Text that holds no record gives the defaults themselves. */
export function parseStoredAppConfig(text: string | null): AppConfig {
  const stored = parseJsonObject(text ?? '');
  return stored ? { ...DEFAULT_APP_CONFIG, ...pickAppConfigFields(stored) } : DEFAULT_APP_CONFIG;
}

/** The valid settings of a record from storage or from another device; everything else is left out. */
export function pickAppConfigFields(record: Readonly<Record<string, unknown>>): Partial<AppConfig> {
  const entries = Object.entries(APP_CONFIG_SCHEMAS).flatMap(([key, schema]) => {
    const result = Object.hasOwn(record, key) ? z.safeParse(schema, record[key]) : undefined;
    return result?.success ? [[key, result.data] as const] : [];
  });
  return Object.fromEntries(entries);
}

const text = z.string();
const flag = z.boolean();
const number = z.number();
const texts = z.array(text);
/** A bad value leaves only itself out of the record around it. */
const dropped = <Schema extends z.ZodMiniType>(schema: Schema) => withFallback(z.optional(schema), undefined);

const HSL_TRIPLET = /^\d+(\.\d+)?\s+\d+(\.\d+)?%\s+\d+(\.\d+)?%$/;
const hsl = text.check(z.regex(HSL_TRIPLET, "Expected an HSL string like '228 20% 10%'"));
const themeFont = z.object({
  family: text.check(z.minLength(1), z.maxLength(100)),
  url: z.optional(z.url()),
});
const customTheme = z.object({
  title: z.optional(text),
  colors: z.object({ background: hsl, text: hsl, primary: hsl }),
  font: dropped(themeFont),
  titleFont: dropped(themeFont),
  background: dropped(
    z.object({
      url: z.url(),
      mode: z.optional(z.enum(['cover', 'tile'])),
      mimeType: z.optional(text),
      dimensions: z.optional(text),
      blurhash: z.optional(text),
    }),
  ),
  source: dropped(z.object({ pubkey: text.check(z.regex(/^[0-9a-f]{64}$/)), identifier: z.optional(text) })),
});

/** The type of every setting, also where it travels in a synced document. */
export const APP_CONFIG_SCHEMAS: { readonly [Key in keyof AppConfig]-?: z.ZodMiniType<AppConfig[Key]> } = {
  theme: z.enum(THEME_MODES),
  customTheme,
  railLayout: z.array(
    z.discriminatedUnion('type', [
      z.object({ type: z.literal('item'), key: text }),
      z.object({ type: z.literal('folder'), id: text, name: text, keys: texts }),
    ]),
  ),
  railOpenFolders: texts,
  collapsedChannelCategories: z.record(text, texts),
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
  relayMetadata: z.object({
    relays: z.array(z.object({ url: text, read: flag, write: flag })),
    updatedAt: number,
    eventId: z.optional(text),
    pubkey: z.optional(text),
  }),
  dmRelays: texts,
  blossomServerMetadata: z.object({ servers: texts, updatedAt: number, eventId: z.optional(text) }),
  lastChannelByServer: z.record(text, text),
  mutedCommunities: texts,
  mutedChannels: texts,
  notifLevels: z.record(text, z.enum(NOTIF_LEVELS)),
  pushPrefs: z.object({
    mentions: flag,
    reactions: flag,
    replies: flag,
    directMessages: flag,
    allGroupMessages: flag,
    dmRequests: z.enum(DM_REQUEST_PUSHES),
  }),
  dmProtocol: z.record(text, z.enum(DM_PROTOCOLS)),
  dmTypingIndicators: flag,
  dmsDisabled: flag,
  pinnedDms: texts,
  topicSubscriptions: texts,
  definitions: texts,
  definitionsAutoAttach: flag,
  closedDms: z.record(text, z.object({ eventId: z.optional(text), createdAt: number })),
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
  communityMediaAutoload: z.enum(MEDIA_AUTOLOADS),
  communityMediaKnownHostsOnly: flag,
  trustedMediaHosts: texts,
  sendOnEnter: z.object({ touch: z.optional(flag), desktop: z.optional(flag) }),
  messageHoverActions: flag,
  replyGestures: z.enum(REPLY_GESTURE_MODES),
  foldSimilarMessages: flag,
  spamSensitivity: z.enum(SPAM_SENSITIVITIES),
  spamExemptBridged: flag,
  absoluteTimestamps: flag,
  showDiscover: flag,
  currencyDisplay: z.enum(CURRENCY_DISPLAYS),
  defaultZapMethod: z.enum(PAYMENT_TYPES),
  zapsEnabled: flag,
  accountStandingSeen: flag,
  powDifficulty: z.int().check(z.minimum(0), z.maximum(32)),
  meshIncognito: flag,
  meshEnabled: flag,
  androidBackLeavesApp: flag,
};
