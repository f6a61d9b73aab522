// A person's own definitions travel between devices with other settings, in one document.
import type { AppConfig } from '#src/core/config/app-config.ts';
import { isRecord } from '#src/core/shapes.ts';
import { jsonBytes, MAX_VALUES_BYTES } from '#src/accounts/settings/documents/document-size.ts';
import { parseJson } from '#src/chat/timeline/fold/definitions/definition-tags.ts';
import type { Definition } from './fold-definitions.ts';

/** For what else stands in the document, and for what others add to it meanwhile. */
const SPARE_BYTES = 5_000;

/** The stored texts with this one in the place of its last version, or without it. What can't be read stays. */
export function withDefinition(texts: readonly string[], definition: Definition, isDeleted: boolean): string[] {
  const others = texts.filter((text) => {
    const known = parseJson(text);
    return !isRecord(known) || known['id'] !== definition.id;
  });
  return isDeleted ? others : [...others, JSON.stringify(definition)];
}

/** A document that is too long would end the synchronisation of everything in it. */
export function fitsIntoSettings(
  config: Pick<AppConfig, 'definitions' | 'railLayout' | 'topicSubscriptions'>,
): boolean {
  const { definitions, railLayout, topicSubscriptions } = config;
  return jsonBytes({ definitions, railLayout, topicSubscriptions }) <= MAX_VALUES_BYTES - SPARE_BYTES;
}
