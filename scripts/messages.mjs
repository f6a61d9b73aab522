// Prints every message of the sources as JSON, for translators: node scripts/messages.mjs [folder]
// Fails when one id has two texts, or when a text can't be read without running the code.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseSync } from 'vite';

const folder = process.argv[2] ?? 'src';
/** @type {Map<string, { text: string, file: string }>} */
const messages = new Map();
/** @type {string[]} */
const faults = [];

for (const name of readdirSync(folder, { recursive: true, encoding: 'utf8' }).sort()) {
  if (!/\.tsx?$/.test(name) || /\.test\.tsx?$/.test(name)) continue;
  const file = join(folder, name);
  const source = readFileSync(file, 'utf8');
  if (source.includes('defaultMessage')) visit(parseSync(file, source).program, file);
}

if (faults.length > 0) {
  console.error(faults.join('\n'));
  process.exitCode = 1;
} else {
  const list = [...messages].map(([id, { text }]) => ({ id, defaultMessage: text }));
  list.sort((a, b) => (a.id < b.id ? -1 : 1));
  console.log(JSON.stringify(list, null, 2));
}

function visit(node, file) {
  if (Array.isArray(node)) {
    for (const child of node) visit(child, file);
  } else if (node && typeof node === 'object') {
    if (node.type === 'ObjectExpression') collect(node.properties, file);
    if (node.type === 'JSXOpeningElement') collect(node.attributes, file);
    for (const child of Object.values(node)) visit(child, file);
  }
}

/** Properties of an object and attributes of an element that make up a message. */
function collect(entries, file) {
  const valueOf = (name) => {
    const entry = entries.find(({ key, name: attribute }) => (key ?? attribute)?.name === name);
    return entry && { text: constantText(entry.value) };
  };
  const id = valueOf('id');
  const message = valueOf('defaultMessage');
  if (!message) return;
  // A component that passes on what it was given has neither.
  if (id?.text === undefined && message.text === undefined) return;
  if (id?.text === undefined || message.text === undefined) {
    faults.push(`${file}: ${id?.text ?? message.text}: write id and defaultMessage as plain texts`);
    return;
  }
  const known = messages.get(id.text);
  if (!known) messages.set(id.text, { text: message.text, file });
  else if (known.text !== message.text) {
    faults.push(`${id.text} has two texts:\n  ${known.file}: ${known.text}\n  ${file}: ${message.text}`);
  }
}

function constantText(node) {
  if (node?.type === 'Literal' && typeof node.value === 'string') return node.value;
  if (node?.type === 'JSXExpressionContainer') return constantText(node.expression);
  if (node?.type === 'TemplateLiteral' && node.expressions.length === 0) return node.quasis[0].value.cooked;
  if (node?.type === 'BinaryExpression' && node.operator === '+') {
    const left = constantText(node.left);
    const right = constantText(node.right);
    return left === undefined || right === undefined ? undefined : left + right;
  }
  return undefined;
}
