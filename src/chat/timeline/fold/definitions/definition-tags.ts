// A message can carry its author's definitions of terms that occur in it, so that readers can look them up.
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { list, oneOf, openObject, type ShapeValue, text, valueOf, where } from '#src/core/shapes.ts';
import { type DefinitionWords, findDefinitionMatches } from './find-definition-matches.ts';

export const DEFINITION_TAG = 'ostrel-definition';

export const MAX_DEFINITIONS = 32;
const MAX_FORMS = 50;
export const MAX_TERM_LENGTH = 120;
export const MAX_MEANING_LENGTH = 4_000;
const MAX_TAG_BYTES = 6_000;
const MAX_MESSAGE_BYTES = 8_192;

export const upTo = (length: number) => where(text, (value) => value.length <= length);
export const termText = where(upTo(MAX_TERM_LENGTH), (term) => term.trim() !== '');
export const formTexts = where(list(upTo(MAX_TERM_LENGTH)), (forms) => forms.length <= MAX_FORMS);

const storedDefinition = openObject({
  scope: oneOf('personal'),
  author: text,
  id: where(text, isHex64),
  version: where(upTo(128), (version) => version !== ''),
  term: termText,
  meaning: where(upTo(MAX_MEANING_LENGTH), (meaning) => meaning.trim() !== ''),
  forms: formTexts,
});

/** A definition in the account's synced settings. */
export type StoredDefinition = ShapeValue<typeof storedDefinition>;

/** Only the author's own definitions (scope "personal") are attached to messages. */
export interface GlossaryDefinition extends DefinitionWords {
  readonly scope: string;
  readonly meaning: string;
  readonly version: string;
}

/** Tags for the definitions whose terms occur in the text, in the given order, within the size limits. */
export function buildDefinitionTags(text: string, definitions: readonly GlossaryDefinition[]): string[][] {
  const prose = blankOutQuotedText(text);
  const tags: string[][] = [];
  let messageBytes = 0;
  for (const { scope, term, forms: allForms, meaning, version } of definitions) {
    if (tags.length === MAX_DEFINITIONS) break;
    const forms = allForms.slice(0, MAX_FORMS);
    if (scope !== 'personal' || findDefinitionMatches(prose, { term, forms }).length === 0) continue;
    const json = JSON.stringify({ term, forms, meaning, version });
    const bytes = utf8ToBytes(json).length;
    if (bytes > MAX_TAG_BYTES || messageBytes + bytes > MAX_MESSAGE_BYTES) continue;
    tags.push([DEFINITION_TAG, json]);
    messageBytes += bytes;
  }
  return tags;
}

/**
 * Terms in code, quotes, links and URLs need no definition. Each pattern stops where it could start again, which avoids
 * quadratic backtracking.
 */
const blankOutQuotedText = (text: string): string =>
  text
    .replace(/```[\s\S]*?(?:```|$)/g, ' ')
    .replace(/`[^`\n]*(?:`|$)/g, ' ')
    .replace(/^[^\S\n]*>.*$/gm, ' ')
    .replace(/!?\[[^[\]]*\]\((?:[^()]|\([^()]*\))*\)/g, ' ')
    .replace(/https?:\/\/[^\s<>]*/gi, ' ');

/** The author's own glossary, from the JSON texts in the synced settings. */
export function parseStoredDefinitions(texts: readonly string[], author: string | undefined): StoredDefinition[] {
  return texts.flatMap((json) => {
    const definition = valueOf(storedDefinition, parseJson(json));
    return definition && definition.author === author ? [definition] : [];
  });
}

export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
