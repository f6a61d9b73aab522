// Finds all messages in the sources.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseSync } from 'vite';

export interface ListedMessage {
  readonly id: string;
  readonly defaultMessage: string;
  /** The first file that contains it. */
  readonly file: string;
}

/** By id. Throws when an id has two texts, or a text can't be determined without running the code. */
export function listMessages(folder = 'src'): readonly ListedMessage[] {
  const messages = new Map<string, ListedMessage>();
  const faults: string[] = [];
  for (const name of readdirSync(folder, { recursive: true, encoding: 'utf8' }).sort()) {
    if (!/\.tsx?$/.test(name) || /\.test\.tsx?$/.test(name)) continue;
    const file = join(folder, name);
    const source = readFileSync(file, 'utf8');
    if (!source.includes('defaultMessage')) continue;
    visit(parseSync(file, source).program, (entries) => collect(entries, file, messages, faults));
  }
  if (faults.length > 0) throw new Error(faults.join('\n'));
  return [...messages.values()].sort((a, b) => (a.id < b.id ? -1 : 1));
}

/** A property of an object, or an attribute of an element. */
interface Entry {
  readonly key?: { readonly name?: string };
  readonly name?: { readonly name?: string };
  readonly value?: TextNode;
}

function visit(node: unknown, onEntries: (entries: readonly Entry[]) => void): void {
  if (Array.isArray(node)) {
    for (const child of node) visit(child, onEntries);
  } else if (node && typeof node === 'object') {
    const { type, attributes, properties } = node as Partial<Record<'attributes' | 'properties', Entry[]>> & {
      type?: string;
    };
    if (type === 'ObjectExpression' && properties) onEntries(properties);
    if (type === 'JSXOpeningElement' && attributes) onEntries(attributes);
    for (const child of Object.values(node)) visit(child, onEntries);
  }
}

function collect(entries: readonly Entry[], file: string, messages: Map<string, ListedMessage>, faults: string[]) {
  const find = (name: string) => entries.find(({ key, name: attribute }) => (key ?? attribute)?.name === name);
  const message = find('defaultMessage');
  if (!message) return;
  const id = constantText(find('id')?.value);
  const defaultMessage = constantText(message.value);
  // The component only passes on its props.
  if (id === undefined && defaultMessage === undefined) return;
  if (id === undefined || defaultMessage === undefined) {
    faults.push(`${file}: ${id ?? defaultMessage}: write id and defaultMessage as plain texts`);
    return;
  }
  const known = messages.get(id);
  if (!known) messages.set(id, { id, defaultMessage, file });
  else if (known.defaultMessage !== defaultMessage) {
    faults.push(`${id} has two texts:\n  ${known.file}: ${known.defaultMessage}\n  ${file}: ${defaultMessage}`);
  }
}

/** The syntax nodes of constant texts. */
export interface TextNode {
  readonly type: string;
  readonly value?: unknown;
  readonly expression?: TextNode;
  readonly expressions?: readonly TextNode[];
  readonly quasis?: readonly { readonly value: { readonly cooked: string } }[];
  readonly operator?: string;
  readonly left?: TextNode;
  readonly right?: TextNode;
}

export function constantText(node: TextNode | undefined): string | undefined {
  if (node?.type === 'Literal') return typeof node.value === 'string' ? node.value : undefined;
  if (node?.type === 'JSXExpressionContainer') return constantText(node.expression);
  if (node?.type === 'TemplateLiteral') return node.expressions?.length ? undefined : node.quasis?.[0]?.value.cooked;
  if (node?.type !== 'BinaryExpression' || node.operator !== '+') return undefined;
  const [start, end] = [constantText(node.left), constantText(node.right)];
  return start === undefined || end === undefined ? undefined : start + end;
}
