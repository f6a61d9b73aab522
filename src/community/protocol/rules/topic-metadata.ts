// Every channel with messages is also a topic: it can have a parent topic, an icon, and names in several languages. All
// of that is stored in the channel's metadata, so it has the same permissions and history.
import { type ChannelId, parseChannelId } from '#src/core/contracts/ids.ts';
import { isRecord } from '#src/core/shapes.ts';
import { type EncryptedImageRef, isEncryptedImageRef } from '../editions/community-metadata.ts';
import type { ChannelMetadata } from '../types.ts';
import {
  localDescriptionsOf,
  localNamesOf,
  storedTopic,
  type TextsByLanguage,
  TOPIC_METADATA_KEY,
  type TopicSource,
} from './topic-texts.ts';

export interface TopicDetails {
  /** Absent for top-level topics. */
  readonly parentId?: ChannelId | undefined;
  readonly description?: string | undefined;
  readonly icon?: EncryptedImageRef | undefined;
  readonly names?: TextsByLanguage | undefined;
  readonly descriptions?: TextsByLanguage | undefined;
}

/** Invalid fields are left out. */
export function parseTopicMeta(metadata: TopicSource): TopicDetails {
  const { icon, parentId } = storedTopic(metadata);
  const details: TopicDetails = {
    parentId: typeof parentId === 'string' ? parseChannelId(parentId) : undefined,
    description: typeof metadata.topic === 'string' ? metadata.topic : undefined,
    icon: isEncryptedImageRef(icon) ? icon : undefined,
    names: localNamesOf(metadata),
    descriptions: localDescriptionsOf(metadata),
  };
  return Object.fromEntries(Object.entries(details).filter(([, value]) => value !== undefined));
}

/** Omitted details stay unchanged; those that are empty or `undefined` are removed. */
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

function trimmedTexts(texts: TextsByLanguage = {}): TextsByLanguage | null {
  const trimmed = Object.entries(texts).flatMap(([language, text]) => (text.trim() ? [[language, text.trim()]] : []));
  return trimmed.length > 0 ? (Object.fromEntries(trimmed) as TextsByLanguage) : null;
}
