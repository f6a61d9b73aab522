// If two classes set the same property, their order in the style sheet decides which one applies, not their order in
// `className`. So "text-muted-foreground" together with "text-destructive" stays grey. No other check finds this.
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { __unstable__loadDesignSystem } from '@tailwindcss/node';
import { parseSync } from 'vite';

// oxlint-disable-next-line typescript/no-explicit-any -- the many kinds of syntax
type Node = { readonly type: string; readonly start: number } & Readonly<Record<string, any>>;

/**
 * One class name as `classesIn` finds it in the source. The flag decides in `lost` whether the
 * class can override others and whether its position counts.
 */
interface Class {
  readonly name: string;
  /** Whether it is only applied in some states. */
  readonly isConditional: boolean;
}

const STYLES = resolve('src/styles');
/**
 * Loaded once, on import, so `checkClasses` needs no setup. The style sheet's own imports are
 * resolved from `base`, and the paths here count from the working directory, which must be the
 * project's root.
 */
const design = await __unstable__loadDesignSystem(readFileSync(join(STYLES, 'styles.css'), 'utf8'), { base: STYLES });

/** Prints each class that is always overridden by another one on the same element. Returns true if there is none. */
export async function checkClasses(): Promise<boolean> {
  const files = readdirSync('src', { recursive: true, encoding: 'utf8' })
    .filter((file) => file.endsWith('.tsx') && !/\.(test|fixture)\./.test(file))
    .map((file) => readSource(resolve('src', file)));
  // Maps `path#Component` to the classes that the component itself sets unconditionally. It has to
  // cover all files before the search starts, because a component may be used in a different file
  // from its own.
  const own = new Map(files.flatMap(({ components }) => [...components]));
  const faults = files.flatMap((file) => [
    ...file.joined.flatMap(({ classes, line }) => lost(classes).map((fault) => `${file.path}:${line} ${fault}`)),
    ...file.given.flatMap(({ classes, component, line }) =>
      lost([...(own.get(component) ?? []), ...classes], classes).map((fault) => `${file.path}:${line} ${fault}`),
    ),
  ]);
  for (const fault of faults) console.log(fault.replace(`${process.cwd()}/`, ''));
  return faults.length === 0;
}

/**
 * Classes without effect, each with the one that overrides it. Two classes that both depend on a state are ignored,
 * because they may exclude each other.
 */
function lost(classes: readonly Class[], asked = classes): string[] {
  return asked.flatMap(({ isConditional, name }) => {
    const winner = classes.find((other) => !other.isConditional && other.name !== name && covers(other.name, name));
    // Order counts only between two unconditional classes: the overridden one is reported if it
    // comes later, where a reader would expect it to win. If "text-muted-foreground" wins in the
    // style sheet, "text-muted-foreground text-destructive" is a fault, but the reverse order is
    // not. A conditional class is reported wherever it stands.
    const isLast = classes.findIndex((each) => each.name === name) > classes.findIndex((each) => each === winner);
    return winner && (isConditional || isLast) ? [`"${name}" never shows beside "${winner.name}"`] : [];
  });
}

/**
 * The variants in front of a class, with the last colon: "hover:" for "hover:flex", nothing for
 * "flex". Colons in square brackets don't end a variant, so "text-[color:red]" has none.
 */
const variantOf = (name: string): string => /^(?:(?:\[[^\]]*\]|[^:[\]])*:)*/.exec(name)?.[0] ?? '';

/**
 * The winner must have the same variants, set all properties of the loser to other values, and
 * stand later in the style sheet. If it sets only some of them, the loser still has an effect.
 */
function covers(winner: string, loser: string): boolean {
  if (variantOf(winner) !== variantOf(loser)) return false;
  const [held, wanted] = [declarationsOf(winner), declarationsOf(loser)];
  if (
    wanted.size === 0 ||
    ![...wanted].every(([property, value]) => held.has(property) && held.get(property) !== value)
  ) {
    return false;
  }
  // Both classes set something by now, so the design system knows them and has a place for each.
  // The greater number comes later in the style sheet.
  const [[, first], [, second]] = design.getClassOrder([winner, loser]) as [[string, bigint], [string, bigint]];
  return first > second;
}

const declarations = new Map<string, ReadonlyMap<string, string>>();

/** The properties that a class sets. Classes with "!" are treated as empty, because they override all others. */
function declarationsOf(name: string): ReadonlyMap<string, string> {
  const known = declarations.get(name);
  if (known) return known;
  const css = name.includes('!') ? '' : (design.candidatesToCss([name])[0] ?? '');
  // Only names that start with a letter match, so custom properties such as `--tw-leading` are
  // left out. A class without CSS gets an empty map, and `covers` then finds nothing to override.
  const found = new Map(
    [...css.matchAll(/^\s*([a-z][\w-]*): (.*);$/gm)].map(([, property = '', value = '']) => [property, value]),
  );
  declarations.set(name, found);
  return found;
}

function readSource(path: string) {
  const text = readFileSync(path, 'utf8');
  const { program } = parseSync(path, text);
  const constants = new Map<string, Node>();
  const imported = new Map<string, string>();
  const components = new Map<string, readonly Class[]>();
  const joined: { classes: readonly Class[]; line: number }[] = [];
  const given: { component: string; classes: readonly Class[]; line: number }[] = [];
  const lineOf = ({ start }: Node) => text.slice(0, start).split('\n').length;

  // Once a branch depends on a state, all names below it do: `cn('p-2', open && 'flex')` gives
  // "p-2" as unconditional and "flex" as conditional. Syntax without a case here yields no
  // classes.
  const classesIn = (node: Node | undefined, isConditional = false): Class[] => {
    if (!node) return [];
    switch (node.type) {
      case 'Literal':
        return String(node.value)
          .split(/\s+/)
          .filter(Boolean)
          .map((name) => ({ name, isConditional }));
      case 'Identifier':
        return constants.has(node.name) ? classesIn(constants.get(node.name), isConditional) : [];
      case 'ConditionalExpression':
        return [...classesIn(node.consequent, true), ...classesIn(node.alternate, true)];
      case 'LogicalExpression':
        return classesIn(node.right, true);
      case 'JSXExpressionContainer':
        return classesIn(node.expression, isConditional);
      case 'CallExpression':
        return node.callee.name === 'cn' ? node.arguments.flatMap((each: Node) => classesIn(each, isConditional)) : [];
      default:
        return [];
    }
  };
  const visit = (node: Node, owner?: string): void => {
    if (node.type === 'CallExpression' && node.callee.name === 'cn') {
      const classes = classesIn(node);
      joined.push({ classes, line: lineOf(node) });
      // Only a component that passes on `className` or `props.className` mixes its classes with
      // those from outside, so only its classes are kept for the comparison.
      const isOpen = node.arguments.some(({ name, property }: Node) => (name ?? property?.name) === 'className');
      if (isOpen && owner)
        components.set(
          `${path}#${owner}`,
          classes.filter((each) => !each.isConditional),
        );
    }
    if (node.type === 'JSXOpeningElement') {
      const value = node.attributes.find(({ name }: Node) => name?.name === 'className')?.value;
      const name = node.name.name;
      const component = imported.get(name) ?? `${path}#${name}`;
      if (value && /^[A-Z]/.test(name)) given.push({ component, classes: classesIn(value), line: lineOf(node) });
    }
    const name = node.type === 'FunctionDeclaration' || node.type === 'VariableDeclarator' ? node.id?.name : undefined;
    // The owner is the nearest enclosing function or variable with a capital letter. A helper with
    // a small letter inside a component leaves the owner as it is.
    const within = /^[A-Z]/.test(name ?? '') ? name : owner;
    for (const child of Object.values(node).flat()) if (child?.type) visit(child, within);
  };
  // Fills `constants` and `imported` before `visit` runs, which looks names up in both.
  for (const statement of program.body as unknown as Node[]) {
    for (const { id, init } of (statement.declaration ?? statement).declarations ?? [])
      if (init) constants.set(id.name, init);
    for (const { imported: there, local } of statement.specifiers ?? []) {
      const source: string = statement.source?.value ?? '';
      const file = source.startsWith('#src/') ? resolve('src', source.slice(5)) : resolve(dirname(path), source);
      // Must give the same key as in `components`, so it relies on imports that spell out the file
      // extension. Default imports have no `imported` name and are passed over.
      if (there) imported.set(local.name, `${file}#${there.name}`);
    }
  }
  visit(program as unknown as Node);
  return { path, components, joined, given };
}
