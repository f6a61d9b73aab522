// Formats texts in ICU MessageFormat: placeholders, plurals, choices and tags.
import { createElement, Fragment, type ReactNode } from 'react';
import { parse } from '@formatjs/icu-messageformat-parser';
import { HAS_SYNTAX } from './message-syntax.ts';

/** The value for a placeholder. A function renders the content of a tag such as `<b>`. */
export type MessageValue = ReactNode | ((parts: ReactNode[]) => ReactNode);
export type MessageValues = Readonly<Record<string, MessageValue>>;

/**
 * A parsed text, with the parser's numbers for node types. The build replaces nodes that only contain text by strings.
 */
export type MessageNode =
  | string
  | { readonly type: 0; readonly value: string }
  | { readonly type: 1 | 2 | 3 | 4; readonly value: string }
  | { readonly type: 5; readonly value: string; readonly options: Options }
  | {
      readonly type: 6;
      readonly value: string;
      readonly options: Options;
      readonly offset?: number;
      readonly pluralType?: Intl.PluralRuleType;
    }
  | { readonly type: 7 }
  | { readonly type: 8; readonly value: string; readonly children: readonly MessageNode[] };
type Options = Readonly<Record<string, { readonly value: readonly MessageNode[] }>>;

/** The source text, or the nodes compiled by the build. */
export type MessageText = string | readonly MessageNode[];

const parsed = new Map<string, readonly MessageNode[]>();

/** Returns a string, or an array if values contain elements. Throws when a value is missing. */
export function formatMessage(message: MessageText, locale: string, values: MessageValues): string | ReactNode[] {
  if (typeof message === 'string' && !HAS_SYNTAX.test(message)) return message;
  const parts = formatNodes(typeof message === 'string' ? parseOnce(message) : message, locale, values);
  return parts.every((part) => typeof part === 'string') ? parts.join('') : parts;
}

function parseOnce(text: string): readonly MessageNode[] {
  let nodes = parsed.get(text);
  if (!nodes) parsed.set(text, (nodes = parse(text, { captureLocation: false }) as readonly MessageNode[]));
  return nodes;
}

function formatNodes(
  nodes: readonly MessageNode[],
  locale: string,
  values: MessageValues,
  counted?: number,
): ReactNode[] {
  const partsOf = (node: MessageNode): ReactNode => {
    if (typeof node === 'string') return node;
    if (node.type === 0) return node.value;
    if (node.type === 7) return counted === undefined ? '' : new Intl.NumberFormat(locale).format(counted);
    if (!(node.value in values)) throw new Error(`A text lacks its value "${node.value}"`);
    const value = values[node.value];
    if (node.type === 5) return formatNodes(optionOf(node.options, wordOf(value)), locale, values, counted);
    if (node.type === 6) {
      const count = Number(value) - (node.offset ?? 0);
      const exact = `=${wordOf(value)}`;
      const form = () => new Intl.PluralRules(locale, { type: node.pluralType }).select(count);
      const option = optionOf(node.options, Object.hasOwn(node.options, exact) ? exact : form());
      return formatNodes(option, locale, values, count);
    }
    if (node.type === 8) {
      if (typeof value !== 'function') throw new Error(`A text lacks the function of its tag <${node.value}>`);
      return value(formatNodes(node.children, locale, values, counted));
    }
    if (node.type !== 1) throw new Error(`A text asks for a form of "${node.value}" that is not known here`);
    if (typeof value === 'object' && value !== null) return value;
    return value === undefined || value === null || typeof value === 'boolean' ? '' : wordOf(value);
  };
  return joinParts(nodes.flatMap(partsOf));
}

const wordOf = (value: MessageValue): string =>
  typeof value === 'object' || typeof value === 'function' ? '' : String(value);

function optionOf(options: Options, name: string): readonly MessageNode[] {
  const option = Object.hasOwn(options, name) ? options[name] : options.other;
  if (!option) throw new Error(`A text has no wording for "${name}"`);
  return option.value;
}

/** Merges adjacent strings, and adds the keys that React requires for elements in an array. */
function joinParts(parts: readonly ReactNode[]): ReactNode[] {
  const joined: ReactNode[] = [];
  for (const part of parts) {
    const last = joined.at(-1);
    if (typeof part !== 'string') joined.push(createElement(Fragment, { key: joined.length }, part));
    else if (typeof last === 'string') joined[joined.length - 1] = last + part;
    else joined.push(part);
  }
  return joined;
}
