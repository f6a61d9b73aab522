// Compiles the texts of the interface during the build, so that the page doesn't need a parser.
import { fileURLToPath } from 'node:url';
import {
  isDateElement,
  isNumberElement,
  isTimeElement,
  parse,
  type MessageFormatElement,
} from '@formatjs/icu-messageformat-parser';
import { parseSync, type Plugin } from 'vite';
import { HAS_SYNTAX } from '../src/i18n/message-syntax.ts';
import { constantText, type TextNode } from './message-list.ts';

const PARSER = '@formatjs/icu-messageformat-parser';
const NO_PARSER = 'virtual:no-parser';
const FORMATTER = fileURLToPath(new URL('../src/i18n/format-message.ts', import.meta.url));

export function compileMessages(): Plugin {
  let hasCompiled = false;
  return {
    name: 'compile-messages',
    apply: 'build',
    enforce: 'pre',
    resolveId: {
      filter: { id: /^@formatjs\/icu-messageformat-parser$/ },
      handler: (id, importer) => (id === PARSER && importer === FORMATTER ? NO_PARSER : undefined),
    },
    load: {
      filter: { id: /^virtual:no-parser$/ },
      handler: () => 'export const parse = (text) => { throw new Error(`A text that was not compiled: ${text}`); };',
    },
    transform: {
      filter: { id: /\/src\/.*\.tsx?$/, code: 'defaultMessage' },
      handler(code, id) {
        const compiled = compileTexts(code, id);
        hasCompiled ||= compiled !== code;
        return { code: compiled, map: null };
      },
    },
    // If the structure of the syntax tree changed, no texts would be found, and the page could not format them.
    buildEnd(error) {
      if (!error && !hasCompiled) this.error('The build has found none of the texts of the interface');
    },
  };
}

interface Node {
  readonly type: string;
  readonly start: number;
  readonly end: number;
}

interface Place extends Node {
  readonly text: string;
}

/** Returns the source with each `defaultMessage` replaced by its parsed text. */
export function compileTexts(code: string, file: string): string {
  const places: Place[] = [];
  visit(parseSync(file, code).program, places);
  let compiled = code;
  for (const { text, type, start, end } of places.toSorted((a, b) => b.start - a.start)) {
    const parsed = JSON.stringify(compileText(text));
    const value = type === 'JSXAttribute' ? `{${parsed}}` : parsed;
    compiled = compiled.slice(0, start) + value + compiled.slice(end);
  }
  return compiled;
}

/**
 * Text nodes become strings. A text that consists of a single one becomes just that string, unless the formatter would
 * try to parse it.
 */
export function compileText(text: string): unknown {
  const short = JSON.parse(
    JSON.stringify(parse(text, { captureLocation: false }), (_, value: MessageFormatElement | null) => {
      if (value && [isNumberElement, isDateElement, isTimeElement].some((hasForm) => hasForm(value)))
        throw new Error('A text gets its numbers and dates as text: only plain placeholders are worded');
      return value?.type === 0 ? value.value : value;
    }),
  ) as unknown[];
  const [only] = short;
  return short.length === 1 && typeof only === 'string' && !HAS_SYNTAX.test(only) ? only : short;
}

function visit(node: unknown, places: Place[]): void {
  if (Array.isArray(node)) {
    for (const child of node) visit(child, places);
  } else if (node && typeof node === 'object') {
    const { type, key, name, value } = node as { type?: string; key?: unknown; name?: unknown; value?: unknown };
    const label = (type === 'Property' ? key : type === 'JSXAttribute' ? name : undefined) as { name?: string };
    const text = label?.name === 'defaultMessage' ? constantText(value as TextNode) : undefined;
    if (text !== undefined) places.push({ ...(value as Node), type: type ?? '', text });
    else for (const child of Object.values(node)) visit(child, places);
  }
}
