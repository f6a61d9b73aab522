// Each row does the same work twice, by our code and by a peer's, in turns within one run. Only their ratio is printed:
// it holds on a busy machine, where times don't.
import { spawnSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { runnerImport } from 'vite';

export interface BenchRow {
  readonly name: string;
  /** What the figures of both sides are; times unless it says otherwise. */
  readonly figures?: keyof typeof WORDS;
  /** Whose work `theirs` is. */
  readonly peer: string;
  /** A side that knows better than the clock around it returns its own figure. */
  readonly ours: () => unknown;
  readonly theirs: () => unknown;
  /** How many times as fast as the peer ours must be. */
  readonly atLeast?: number;
  /** How many times as long as the peer ours may take. */
  readonly atMost?: number;
}

const WORDS = { times: ['fast', 'long'], sizes: ['small', 'large'], counts: ['few', 'many'] } as const;

const ROWS = 'test/bench/rows';
const ROUNDS = 7;
/** Of one side, so that a slow row doesn't take all day. */
const BUDGET_MS = 15_000;

/** True when every row keeps its promise. */
export async function runBench(prefixes: readonly string[]): Promise<boolean> {
  const files = readdirSync(ROWS).filter(
    (file) => !prefixes.length || prefixes.some((start) => file.startsWith(start)),
  );
  let missed = 0;
  for (const file of files) {
    // In a process of its own, which takes along all that the row has started and changed.
    const { status } = spawnSync(process.execPath, ['test/bench/run.mjs', '--row', file], { stdio: 'inherit' });
    if (status !== 0) missed++;
  }
  console.log(`\n${files.length - missed} passed, ${missed} failed`);
  return missed === 0;
}

/** True when the row keeps its promise; one that breaks has kept nothing. */
export async function runRow(file: string): Promise<boolean> {
  try {
    const { module } = await runnerImport<{ default: BenchRow | readonly BenchRow[] }>(`./${ROWS}/${file}`, {
      configFile: false,
      logLevel: 'error',
    });
    let isKept = true;
    // Those of one file share what takes long to prepare.
    for (const row of [module.default].flat()) isKept = (await measure(row)) && isKept;
    return isKept;
  } catch (error) {
    console.log(`MISSED ${file}:`, error);
    return false;
  }
}

async function measure(row: BenchRow): Promise<boolean> {
  const ratios: number[] = [];
  let spentMs = 0;
  // The first round only warms up.
  for (let round = 0; round <= ROUNDS && (round < 3 || spentMs < BUDGET_MS); round++) {
    const oursFirst = round % 2 === 0;
    const first = await time(oursFirst ? row.ours : row.theirs);
    const second = await time(oursFirst ? row.theirs : row.ours);
    const [ours, theirs] = oursFirst ? [first, second] : [second, first];
    spentMs += ours;
    if (round > 0) ratios.push(ours / theirs);
  }
  const share = median(ratios);
  const { atLeast, atMost, name, peer } = row;
  const isKept = (atLeast === undefined || 1 / share >= atLeast) && (atMost === undefined || share <= atMost);
  const [little, much] = WORDS[row.figures ?? 'times'];
  const promise = atLeast
    ? `at least ${atLeast} times as ${little}`
    : atMost
      ? `at most ${atMost} times as ${much}`
      : 'no limit';
  const result =
    atLeast || share < 1
      ? `${(1 / share).toFixed(2)} times as ${little} as`
      : `${share.toFixed(2)} times as ${much} as`;
  console.log(`${isKept ? 'ok    ' : 'MISSED'} ${name}: ${result} ${peer} (${promise})`);
  return isKept;
}

async function time(work: () => unknown): Promise<number> {
  const start = performance.now();
  const figure = await work();
  return typeof figure === 'number' ? figure : performance.now() - start;
}

const median = (values: readonly number[]): number =>
  values.toSorted((a, b) => a - b)[values.length >> 1] ?? Number.NaN;
