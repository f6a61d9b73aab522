// Custom lint rules: the direction of imports, which files may read the clock, folders with pure code, and the use of
// `reduce`.
// ARCHITECTURE.md explains the order of the folders.
import { posix, relative, sep } from 'node:path';

/** From bottom to top: a folder may only import itself and those before it, without exception. */
const ORDER = [
  'src/i18n',
  'src/core',
  'src/shell',
  'src/accounts',
  'src/media',
  'src/wallet',
  'src/personal',
  'src/chat',
  'src/community/protocol',
  'src/community/sync',
  'src/community/admin',
  'src/community/view',
  'src/community/features',
  'src/community/moderation',
  'src/community/page',
  'src/community/settings',
  'src/dm',
  'src/groups',
  'src/notify',
  'src/calls',
  'src/apps',
  'src/onboarding',
  'src/discover',
  'src/settings',
  'src/layout',
  'src/boot',
];

/** Folders with pure code, which only computes results from its arguments. */
const PURE = [
  'src/community/protocol',
  'src/community/sync/rows',
  'src/community/page/pins/proof',
  'src/community/page/search/grammar',
  'src/chat/timeline/fold',
  'src/chat/render/text',
];

const CLOCK = 'src/core/clock';

/** Modules that store or render something, or read the time. */
const IMPURE = /^(react(-dom)?($|\/)|src\/core\/((store|vault)\/|clock|local-storage\.ts$))/;

const ONLY_COMPUTES = 'This folder only computes: what it needs to know comes in as an argument.';

/**
 * @param {string} file
 * @returns {boolean}
 */
const onlyComputes = (file) => PURE.some((folder) => file.startsWith(`${folder}/`));

/**
 * The index in `ORDER` of the innermost folder that contains `file`; -1 if there is none.
 * @param {string} file
 * @returns {number}
 */
function placeOf(file) {
  const holders = ORDER.filter((folder) => file.startsWith(`${folder}/`));
  return ORDER.indexOf(holders.toSorted((a, b) => b.length - a.length)[0] ?? '');
}

/**
 * The reason why `file` must not import `source`, or undefined if it may.
 * @param {string} file
 * @param {string} source
 * @returns {string | undefined}
 */
export function importFault(file, source) {
  const isRelative = source.startsWith('.');
  const target = isRelative ? posix.join(posix.dirname(file), source) : source.replace(/^#/, '');
  if (onlyComputes(file) && IMPURE.test(target)) return ONLY_COMPUTES;
  const from = placeOf(file);
  const to = placeOf(target);
  if (from < 0 || to < 0 || from === to) return undefined;
  if (isRelative) return `Write imports between ${ORDER[from]} and ${ORDER[to]} as #src/….`;
  return to > from ? `${ORDER[from]} must not import ${ORDER[to]}, which stands after it.` : undefined;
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

const noFetch = {
  create(context) {
    const file = repoPath(context);
    if (!onlyComputes(file) || /\.test\.tsx?$/.test(file)) return {};
    return {
      CallExpression(node) {
        if (node.callee.name === 'fetch') context.report({ node, message: ONLY_COMPUTES });
      },
    };
  },
};

/** `reduce` also passes the index and the array, which functions like `Math.max` would treat as further values. */
const plainReduce = {
  create(context) {
    const isParameter = (node) => {
      for (let scope = context.sourceCode.getScope(node); scope; scope = scope.upper) {
        const variable = scope.set.get(node.name);
        if (variable) return variable.defs.some(({ type }) => type === 'Parameter');
      }
      return false;
    };
    return {
      CallExpression({ arguments: [reducer], callee }) {
        if (callee.type !== 'MemberExpression' || !/^reduce(Right)?$/.test(callee.property.name) || !reducer) return;
        const isMath = reducer.type === 'MemberExpression' && reducer.object.name === 'Math';
        if (!isMath && !(reducer.type === 'Identifier' && isParameter(reducer))) return;
        const message = 'reduce passes four arguments: write (a, b) => … around a function that may take them all.';
        context.report({ node: reducer, message });
      },
    };
  },
};

export default {
  meta: { name: 'house' },
  rules: {
    'import-direction': importDirection,
    'clock-only': clockOnly,
    'no-fetch': noFetch,
    'plain-reduce': plainReduce,
  },
};
