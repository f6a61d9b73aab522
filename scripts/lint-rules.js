// The house's own lint rules: the direction of imports, and who may read the clock.
// ARCHITECTURE.md tells why the folders stand in this order.
import { posix, relative, sep } from 'node:path';

/** From the ground up. A folder imports only itself and what stands on a lower line; folders on one line don't meet. */
const LAYERS = [
  ['src/i18n'],
  ['src/core'],
  ['src/shell'],
  ['src/accounts'],
  ['src/community/protocol'],
  ['src/media'],
  ['src/chat/render/text'],
  ['src/chat/timeline/fold'],
  ['src/community/sync'],
  ['src/community/admin'],
  ['src/notify', 'src/wallet', 'src/personal'],
  ['src/chat'],
  [
    'src/community/page',
    'src/community/features',
    'src/community/moderation',
    'src/community/settings',
    'src/onboarding',
    'src/dm',
    'src/calls',
    'src/groups',
    'src/settings',
    'src/discover',
    'src/apps',
  ],
  ['src/shell/boot', 'src/shell/layout'],
];

/** Pages lean on each other in these places only. */
const SIDEWAYS = [['src/shell/boot', 'src/shell/layout']];

/** Folders that only compute: no React, no clock, no network, no storage. */
const PURE = ['src/community/protocol', 'src/chat/timeline/fold', 'src/chat/render/text'];

const CLOCK = 'src/core/clock';

/**
 * The innermost folder of the order that holds `file`, with its line.
 * @param {string} file
 * @returns {[line: number, folder: string] | undefined}
 */
function layerOf(file) {
  /** @type {[number, string] | undefined} */
  let found;
  LAYERS.forEach((folders, line) => {
    for (const folder of folders) {
      if (file.startsWith(`${folder}/`) && (!found || folder.length > found[1].length)) found = [line, folder];
    }
  });
  return found;
}

/**
 * What is wrong with `file` importing `source`; undefined when nothing is.
 * @param {string} file
 * @param {string} source
 * @returns {string | undefined}
 */
export function importFault(file, source) {
  const relativeImport = source.startsWith('.');
  if (!relativeImport && !source.startsWith('#src/')) {
    if (PURE.some((folder) => file.startsWith(`${folder}/`)) && /^react(-dom)?($|\/)/.test(source)) {
      return 'This folder only computes: it knows no React.';
    }
    return undefined;
  }
  const target = relativeImport ? posix.join(posix.dirname(file), source) : source.slice(1);
  const from = layerOf(file);
  const to = layerOf(target);
  if (!from || !to || from[1] === to[1]) return undefined;
  if (relativeImport) return `Write imports between ${from[1]} and ${to[1]} as #src/….`;
  if (to[0] < from[0]) return undefined;
  if (SIDEWAYS.some((pair) => pair.includes(from[1]) && pair.includes(to[1]))) return undefined;
  return `${from[1]} must not import ${to[1]}, which stands above or beside it.`;
}

const repoPath = (context) =>
  relative(context.cwd ?? process.cwd(), context.filename)
    .split(sep)
    .join('/');

const importDirection = {
  create(context) {
    const file = repoPath(context);
    if (!file.startsWith('src/') || /\.test\.tsx?$/.test(file)) return {};
    const check = (node) => {
      const source = node.source?.value;
      const message = typeof source === 'string' ? importFault(file, source) : undefined;
      if (message) context.report({ node: node.source, message });
    };
    return {
      ImportDeclaration: check,
      ExportNamedDeclaration: check,
      ExportAllDeclaration: check,
      ImportExpression: check,
    };
  },
};

const clockOnly = {
  create(context) {
    const file = repoPath(context);
    if (!file.startsWith('src/') || file.startsWith(CLOCK) || /\.test\.tsx?$/.test(file)) return {};
    const message = 'Only core/clock reads the time; import it from there.';
    return {
      CallExpression(node) {
        const { callee } = node;
        if (callee.type === 'MemberExpression' && callee.object.name === 'Date' && callee.property.name === 'now') {
          context.report({ node, message });
        }
      },
      NewExpression(node) {
        if (node.callee.name === 'Date' && node.arguments.length === 0) context.report({ node, message });
      },
    };
  },
};

export default {
  meta: { name: 'house' },
  rules: { 'import-direction': importDirection, 'clock-only': clockOnly },
};
