// Compiles the texts of the interface when the program is built, so that the page parses none of them and needs no
// parser for English.
import { fileURLToPath } from 'node:url';
import { parse } from '@formatjs/icu-messageformat-parser';
import { parseSync, type Plugin } from 'vite';

const PARSER = '@formatjs/icu-messageformat-parser';
const OWN_PARSER = fileURLToPath(new URL('../src/i18n/message-parser.ts', import.meta.url));

export function compileMessages(): Plugin {
  return {
    name: 'compile-messages',
    apply: 'build',
    enforce: 'pre',
    resolveId: {
      filter: { id: /^@formatjs\/icu-messageformat-parser$/ },
      // The formatter's own import; the one in OWN_PARSER gets the real thing.
      handler: (id, importer) => (id === PARSER && importer?.includes('/node_modules/') ? OWN_PARSER : undefined),
    },
    transform: {
      filter: { id: /\/src\/.*\.tsx?$/, code: 'defaultMessage' },
      handler: (code, id) => ({ code: compileTexts(code, id), map: null }),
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

/** The same source, with the parsed text in the place of each `defaultMessage`. */
export function compileTexts(code: string, file: string): string {
  const places: Place[] = [];
  visit(parseSync(file, code).program, places);
  let compiled = code;
  for (const { text, type, start, end } of places.toSorted((a, b) => b.start - a.start)) {
    const parsed = JSON.stringify(parse(text, { captureLocation: false }));
    const value = type === 'JSXAttribute' ? `{${parsed}}` : parsed;
    compiled = compiled.slice(0, start) + value + compiled.slice(end);
  }
  return compiled;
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

/** Of the nodes that a text without variables is made of. */
interface TextNode {
  readonly type: string;
  readonly value?: unknown;
  readonly expression?: TextNode;
  readonly expressions?: readonly TextNode[];
  readonly quasis?: readonly { readonly value: { readonly cooked: string } }[];
  readonly operator?: string;
  readonly left?: TextNode;
  readonly right?: TextNode;
}

function constantText(node: TextNode | undefined): string | undefined {
  if (node?.type === 'Literal') return typeof node.value === 'string' ? node.value : undefined;
  if (node?.type === 'JSXExpressionContainer') return constantText(node.expression);
  if (node?.type === 'TemplateLiteral') return node.expressions?.length ? undefined : node.quasis?.[0]?.value.cooked;
  if (node?.type !== 'BinaryExpression' || node.operator !== '+') return undefined;
  const [start, end] = [constantText(node.left), constantText(node.right)];
  return start === undefined || end === undefined ? undefined : start + end;
}
