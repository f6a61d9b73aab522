// What a message explains of its own words, for those who read it.
import { openObject, type ShapeValue, text, valueOf } from '#src/core/shapes.ts';
import type { Tags } from '../tags.ts';
import {
  DEFINITION_TAG,
  formTexts,
  MAX_DEFINITIONS,
  MAX_MEANING_LENGTH,
  parseJson,
  termText,
  upTo,
} from './definition-tags.ts';

/** In characters: other programs may write longer tags than this one. */
const MAX_READ_LENGTH = 8_192;

const carriedDefinition = openObject({
  term: termText,
  forms: formTexts,
  meaning: upTo(MAX_MEANING_LENGTH),
  version: text,
});

/** As a message carries it. */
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
