// A channel's name and description in several languages. In a separate file, because everything that displays channel
// names needs it.
import { isRecord } from '#src/core/shapes.ts';
import { isAtMostBytes } from '../roster/content-values.ts';

/** The key in the `custom` part of the metadata for the details of a topic, besides its name and description. */
export const TOPIC_METADATA_KEY = 'app.ostrel.topic';

/** By language code. */
export type TextsByLanguage = Readonly<Record<string, string>>;

/** A channel, or its metadata. */
export interface TopicSource {
  readonly topic?: string;
  readonly custom?: unknown;
}

export function storedTopic({ custom }: TopicSource): Readonly<Record<string, unknown>> {
  const topic = isRecord(custom) ? custom[TOPIC_METADATA_KEY] : undefined;
  return isRecord(topic) ? topic : {};
}

export const localNamesOf = (source: TopicSource) => parseTexts(storedTopic(source)['names'], 64);
export const localDescriptionsOf = (source: TopicSource) => parseTexts(storedTopic(source)['descriptions'], 1_024);

/** Texts that are too long are dropped rather than truncated. */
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
