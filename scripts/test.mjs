// `npm test`: everything that must hold, on a new machine too. Tests of one kind keep the whole machine busy, so the
// kinds follow each other: side by side, each page would be slower than anybody's.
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

/** More files than this don't fail by bad luck, and one after another they would take too long. */
const MAX_AGAIN = 12;

const startedMs = Date.now();
/** `--minutes 80`: end-to-end tests that would not end in time are left out, and named. Without it all run. */
const limitMs = Number(parseArgs({ options: { minutes: { type: 'string' } } }).values.minutes ?? Infinity) * 60_000;
/** Kept back for the tests that run when the limit comes, and for another run of those that failed. */
const RESERVE = 0.2;
/**
 * What failed or could not run, in a line each: the last words of a run, since a log may be cut in the middle.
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
// The program is built first, as people get it.
const untilMs = startedMs + limitMs * (1 - RESERVE);
await step('end-to-end tests', 'vitest run --project e2e', limitMs < Infinity ? { TESTS_UNTIL_MS: `${untilMs}` } : {});

const failed = outcomes.filter((outcome) => !outcome).length;
console.log(`\n${[...new Set(notes)].join('\n')}\n${outcomes.length - failed} passed, ${failed} failed`);
process.exitCode = failed > 0 ? 1 : 0;

/**
 * @param {string} name
 * @param {string} command
 * @param {Record<string, string>} env For the first run only: what failed always runs once more.
 * @returns {Promise<void>}
 */
async function step(name, command, env = {}) {
  let { isPassed, text } = await run(command, env);
  let failures = report(name, isPassed, text);
  const files = new Set(failures.flatMap((line) => /^ FAIL .*?(\S+\.(?:test|e2e)\.tsx?)/.exec(line)?.[1] ?? []));
  if (files.size > 0 && files.size <= MAX_AGAIN) {
    // Beside others a page can be slower than its test allows. A fault shows in a run of its own as well.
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
 * @returns {string[]} The lines that name faults.
 */
function report(name, isPassed, text) {
  const seconds = Math.round((Date.now() - startedMs) / 1000);
  // Of what passed, the last lines tell how much ran.
  const shown = isPassed ? text.split('\n').slice(-8).join('\n').trimEnd() : text;
  console.log(`${isPassed ? 'ok    ' : 'FAILED'}  ${name} (at ${seconds} s)\n${shown}`);
  const lines = stripVTControlCharacters(text).split('\n');
  notes.push(...lines.filter((line) => /^(FLAKY|SKIPPED|NOT RUN) /.test(line)));
  return isPassed ? [] : lines.filter((line) => /^ FAIL {2}|^\w*Error: |^Serialized Error/.test(line));
}
