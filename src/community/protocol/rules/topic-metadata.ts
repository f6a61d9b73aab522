// Every channel in which people write is also a topic: with a place below another topic, a picture, and names in several
// languages. All that stands in the channel's own metadata, so it follows the channel's rights and history.
import { type ChannelId, parseChannelId } from '#src/core/contracts/ids.ts';
import { isRecord } from '#src/core/shapes.ts';
import { type EncryptedImageRef, isEncryptedImageRef, MAX_NAME_BYTES } from '../editions/community-metadata.ts';
import { TOPIC_MAX_BYTES } from '../editions/channel-metadata.ts';
import { isAtMostBytes } from '../roster/content-values.ts';
import type { ChannelMetadata } from '../types.ts';

/** Under this key the `custom` part of the metadata holds what a topic has beside its name and description. */
const TOPIC_METADATA_KEY = 'app.ostrel.topic';

/** By language code. */
export type TextsByLanguage = Readonly<Record<string, string>>;

export interface TopicDetails {
  /** Absent at the top. */
  readonly parentId?: ChannelId | undefined;
  readonly description?: string | undefined;
  readonly icon?: EncryptedImageRef | undefined;
  readonly names?: TextsByLanguage | undefined;
  readonly descriptions?: TextsByLanguage | undefined;
}

/** Whatever is out of order is left out. */
export function parseTopicMeta(metadata: ChannelMetadata): TopicDetails {
  const { descriptions, icon, names, parentId } = storedTopic(metadata);
  const details: TopicDetails = {
    parentId: typeof parentId === 'string' ? parseChannelId(parentId) : undefined,
    description: typeof metadata.topic === 'string' ? metadata.topic : undefined,
    icon: isEncryptedImageRef(icon) ? icon : undefined,
    names: parseTexts(names, MAX_NAME_BYTES),
    descriptions: parseTexts(descriptions, TOPIC_MAX_BYTES),
  };
  return Object.fromEntries(Object.entries(details).filter(([, value]) => value !== undefined));
}

/** A detail that is not given stays as it was; one that is given empty, or as `undefined`, goes. */
export function applyTopicDetails(metadata: ChannelMetadata, details: TopicDetails): ChannelMetadata {
  const { description = '', descriptions, icon, names, parentId } = { ...parseTopicMeta(metadata), ...details };
  const topic = {
    ...storedTopic(metadata),
    version: 1,
    parentId: parentId || null,
    icon: icon ?? null,
    names: trimmedTexts(names),
    descriptions: trimmedTexts(descriptions),
  };
  const custom = isRecord(metadata.custom) ? metadata.custom : {};
  return { ...metadata, topic: description.trim(), custom: { ...custom, [TOPIC_METADATA_KEY]: topic } };
}

function storedTopic({ custom }: ChannelMetadata): Readonly<Record<string, unknown>> {
  const topic = isRecord(custom) ? custom[TOPIC_METADATA_KEY] : undefined;
  return isRecord(topic) ? topic : {};
}

/** Too long a text is no translation of a short one, so it goes as a whole. */
function parseTexts(value: unknown, maxBytes: number): TextsByLanguage | undefined {
  if (!isRecord(value)) return undefined;
  const texts = Object.entries(value).filter(
    (entry): entry is [string, string] =>
      /^[a-z]{2,3}$/.test(entry[0]) &&
      typeof entry[1] === 'string' &&
      entry[1].trim() !== '' &&
      isAtMostBytes(entry[1], maxBytes),
  );
  return texts.length > 0 ? Object.fromEntries(texts) : undefined;
}

function trimmedTexts(texts: TextsByLanguage = {}): TextsByLanguage | null {
  const trimmed = Object.entries(texts).flatMap(([language, text]) => (text.trim() ? [[language, text.trim()]] : []));
  return trimmed.length > 0 ? (Object.fromEntries(trimmed) as TextsByLanguage) : null;
}
