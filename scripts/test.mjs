// `npm test`: runs all checks, even on a new machine. Each kind of test uses the whole machine, so they run one after
// another: in parallel, pages would be slower than on any user's device.
import { spawn } from 'node:child_process';
import { parseArgs, stripVTControlCharacters } from 'node:util';
import { bringFirefox, ensureChromium, ensurePackages } from './install.mjs';

ensurePackages();
ensureChromium();
bringFirefox();

/** @type {[name: string, command: string][]} */
const CHECKS = [
  ['types', 'tsc -b'],
  ['lint', 'oxlint'],
  ['format', 'oxfmt --check'],
  ['unused files and packages', 'knip'],
  ['messages and their translations', 'node scripts/check-catalogs.mjs'],
  ['classes', 'node scripts/check-classes.mjs'],
];

/** If more files fail, it isn't by chance, and running them one after another would take too long. */
const MAX_AGAIN = 12;

const startedMs = Date.now();
/** `--minutes 80`: skips and lists end-to-end tests that would not finish in time. By default, all of them run. */
const limitMs = Number(parseArgs({ options: { minutes: { type: 'string' } } }).values.minutes ?? Infinity) * 60_000;
/** The fraction of the time reserved for tests that are still running at the limit, and for repeating failed ones. */
const RESERVE = 0.2;
/**
 * One line for each test or check that failed or could not run. Printed at the end, because logs may be cut in the
 * middle.
 * @type {string[]}
 */
const notes = [];
/** @type {boolean[]} */
const outcomes = [];
await Promise.all([
  ...CHECKS.map(([name, command]) => step(name, command)),
  step('unit and component tests', 'vitest run --project unit --project dom'),
]);
await step('browser tests', 'vitest run --project browser');
// Builds the app first, as users get it.
const untilMs = startedMs + limitMs * (1 - RESERVE);
await step('end-to-end tests', 'vitest run --project e2e', limitMs < Infinity ? { TESTS_UNTIL_MS: `${untilMs}` } : {});

const failed = outcomes.filter((outcome) => !outcome).length;
console.log(`\n${[...new Set(notes)].join('\n')}\n${outcomes.length - failed} passed, ${failed} failed`);
process.exitCode = failed > 0 ? 1 : 0;

/**
 * @param {string} name
 * @param {string} command
 * @param {Record<string, string>} env Only for the first run: failed files run again without it.
 * @returns {Promise<void>}
 */
async function step(name, command, env = {}) {
  let { isPassed, text } = await run(command, env);
  let failures = report(name, isPassed, text);
  const files = new Set(failures.flatMap((line) => /^ FAIL .*?(\S+\.(?:test|e2e)\.tsx?)/.exec(line)?.[1] ?? []));
  if (files.size > 0 && files.size <= MAX_AGAIN) {
    // In parallel with others, a page can be too slow for its test. Real faults also appear when the file runs alone.
    notes.push(`AGAIN   ${name}`, ...failures.filter((line) => line.startsWith(' FAIL ')));
    ({ isPassed, text } = await run(`${command} --no-file-parallelism ${[...files].join(' ')}`));
    failures = report(`${name}, those that failed once more`, isPassed, text);
  }
  if (!isPassed) notes.push(`FAILED  ${name}`, ...failures);
  outcomes.push(isPassed);
}

/**
 * @param {string} command
 * @param {Record<string, string>} env
 * @returns {Promise<{ isPassed: boolean, text: string }>}
 */
function run(command, env = {}) {
  return new Promise((resolve) => {
    const path = `node_modules/.bin:${process.env.PATH}`;
    const child = spawn(command, {
      shell: true,
      env: { ...process.env, PATH: path, ...env },
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    /** @type {Buffer[]} */
    const output = [];
    child.stdout.on('data', (data) => output.push(data));
    child.stderr.on('data', (data) => output.push(data));
    child.on('close', (code) => resolve({ isPassed: code === 0, text: Buffer.concat(output).toString() }));
  });
}

/**
 * @param {string} name
 * @param {boolean} isPassed
 * @param {string} text
 * @returns {string[]} The lines that describe failures.
 */
function report(name, isPassed, text) {
  const seconds = Math.round((Date.now() - startedMs) / 1000);
  // For passed checks, the last lines are enough to see how much was run.
  const shown = isPassed ? text.split('\n').slice(-8).join('\n').trimEnd() : text;
  console.log(`${isPassed ? 'ok    ' : 'FAILED'}  ${name} (at ${seconds} s)\n${shown}`);
  const lines = stripVTControlCharacters(text).split('\n');
  notes.push(...lines.filter((line) => /^(FLAKY|SKIPPED|NOT RUN) /.test(line)));
  return isPassed ? [] : lines.filter((line) => /^ FAIL {2}|^\w*Error: |^Serialized Error/.test(line));
}
