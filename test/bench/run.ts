// Each benchmark does the same work with our code and with a peer's, alternating within one run. Only the ratio of the
// two is printed, because times depend on how busy the machine is.
import { spawnSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { runnerImport } from 'vite';

export interface BenchRow {
  readonly name: string;
  /** What both sides are measured in. Default: times. */
  readonly figures?: keyof typeof WORDS;
  /** What `theirs` runs. */
  readonly peer: string;
  /** Returns its own figure if the elapsed time isn't what counts. */
  readonly ours: () => unknown;
  readonly theirs: () => unknown;
  /** Ours must be at least this many times as fast as the peer. */
  readonly atLeast?: number;
  /** Ours may take at most this many times as long as the peer. */
  readonly atMost?: number;
}

const WORDS = { times: ['fast', 'long'], sizes: ['small', 'large'], counts: ['few', 'many'] } as const;

const ROWS = 'test/bench/rows';
const ROUNDS = 7;
/** The time limit for one side, so that a slow benchmark ends. */
const BUDGET_MS = 15_000;

/** Resolves to whether all benchmarks keep their limits. */
export async function runBench(prefixes: readonly string[]): Promise<boolean> {
  const files = readdirSync(ROWS).filter(
    (file) => !prefixes.length || prefixes.some((start) => file.startsWith(start)),
  );
  let missed = 0;
  for (const file of files) {
    // Each file runs in its own process, so that everything that it has started or changed ends with it.
    const { status } = spawnSync(process.execPath, ['test/bench/run.mjs', '--row', file], { stdio: 'inherit' });
    if (status !== 0) missed++;
  }
  console.log(`\n${files.length - missed} passed, ${missed} failed`);
  return missed === 0;
}

/** Resolves to whether the benchmarks of the file keep their limits. False if one throws. */
export async function runRow(file: string): Promise<boolean> {
  try {
    const { module } = await runnerImport<{ default: BenchRow | readonly BenchRow[] }>(`./${ROWS}/${file}`, {
      configFile: false,
      logLevel: 'error',
    });
    let isKept = true;
    // The benchmarks of one file share what takes long to prepare.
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
  // The first round is a warm-up and doesn't count.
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
