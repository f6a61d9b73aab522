// The user's own definitions sync between devices, in one document with other settings.
import type { AppConfig } from '#src/core/config/app-config.ts';
import { isRecord } from '#src/core/shapes.ts';
import { jsonBytes, MAX_VALUES_BYTES } from '#src/accounts/settings/documents/document-size.ts';
import { parseJson } from '#src/chat/timeline/fold/definitions/definition-tags.ts';
import type { Definition } from './fold-definitions.ts';

/** Room for the document's other settings, and for changes on other devices. */
const SPARE_BYTES = 5_000;

/** Replaces or deletes the definition in the stored texts. Unreadable texts stay. */
export function withDefinition(texts: readonly string[], definition: Definition, isDeleted: boolean): string[] {
  const others = texts.filter((text) => {
    const known = parseJson(text);
    return !isRecord(known) || known['id'] !== definition.id;
  });
  return isDeleted ? others : [...others, JSON.stringify(definition)];
}

/** A document that is too long would stop the sync of all settings in it. */
export function fitsIntoSettings(
  config: Pick<AppConfig, 'definitions' | 'railLayout' | 'topicSubscriptions'>,
): boolean {
  const { definitions, railLayout, topicSubscriptions } = config;
  return jsonBytes({ definitions, railLayout, topicSubscriptions }) <= MAX_VALUES_BYTES - SPARE_BYTES;
}
