// Reads the definitions that a message carries for its readers.
import { openObject, type ShapeValue, text, valueOf } from '#src/core/shapes.ts';
import type { Tags } from '#src/core/nostr/tags.ts';
import {
  DEFINITION_TAG,
  formTexts,
  MAX_DEFINITIONS,
  MAX_MEANING_LENGTH,
  parseJson,
  termText,
  upTo,
} from './definition-tags.ts';

/** In characters. Larger than what this app writes, because other apps may write longer tags. */
const MAX_READ_LENGTH = 8_192;

const carriedDefinition = openObject({
  term: termText,
  forms: formTexts,
  meaning: upTo(MAX_MEANING_LENGTH),
  version: text,
});

/** A definition in a message's tag. */
export type CarriedDefinition = ShapeValue<typeof carriedDefinition>;

export function parseDefinitionTags(tags: Tags): CarriedDefinition[] {
  const definitions: CarriedDefinition[] = [];
  for (const [name, json = ''] of tags) {
    if (definitions.length === MAX_DEFINITIONS) break;
    if (name !== DEFINITION_TAG || json.length > MAX_READ_LENGTH) continue;
    const definition = valueOf(carriedDefinition, parseJson(json));
    if (definition) definitions.push(definition);
  }
  return definitions;
}
