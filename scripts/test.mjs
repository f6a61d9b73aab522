// `npm test`: everything that must hold, on a new machine too. Steps that don't disturb each other run side by side.
import { spawn } from 'node:child_process';
import { stripVTControlCharacters } from 'node:util';
import { ensureChromium, ensurePackages } from './install.mjs';

ensurePackages();
ensureChromium();

/** @type {[name: string, command: string][]} */
const CHECKS = [
  ['types', 'tsc -b'],
  ['lint', 'oxlint'],
  ['format', 'oxfmt --check'],
  ['unused files and packages', 'knip'],
  ['messages', 'node scripts/messages.mjs > /dev/null'],
];

const startedMs = Date.now();
/**
 * What failed or could not run, in a line each: the last words of a run, since a log may be cut in the middle.
 * @type {string[]}
 */
const notes = [];
/** @type {boolean[]} */
const outcomes = [];
await Promise.all([
  ...CHECKS.map(([name, command]) => step(name, command)),
  // They take the longest and wait a lot, so they use what the others leave. The program is built first, as people get it.
  step('end-to-end tests', 'nice -n 5 vitest run --project e2e'),
  step('unit and component tests', 'vitest run --project unit --project dom').then(() =>
    step('browser tests', 'vitest run --project browser'),
  ),
]);

const failed = outcomes.filter((outcome) => !outcome).length;
console.log(`\n${[...new Set(notes)].join('\n')}\n${outcomes.length - failed} passed, ${failed} failed`);
process.exitCode = failed > 0 ? 1 : 0;

/**
 * @param {string} name
 * @param {string} command
 * @returns {Promise<void>}
 */
function step(name, command) {
  return new Promise((resolve) => {
    const path = `node_modules/.bin:${process.env.PATH}`;
    const child = spawn(command, {
      shell: true,
      env: { ...process.env, PATH: path },
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    /** @type {Buffer[]} */
    const output = [];
    child.stdout.on('data', (data) => output.push(data));
    child.stderr.on('data', (data) => output.push(data));
    child.on('close', (code) => {
      const seconds = Math.round((Date.now() - startedMs) / 1000);
      const text = Buffer.concat(output).toString();
      const lines = stripVTControlCharacters(text).split('\n');
      // Of what passed, the last lines tell how much ran.
      if (code === 0)
        console.log(`ok      ${name} (at ${seconds} s)\n${text.split('\n').slice(-8).join('\n').trimEnd()}`);
      else {
        console.log(`FAILED  ${name} (at ${seconds} s)\n${text}`);
        notes.push(`FAILED  ${name}`, ...lines.filter((line) => /^ FAIL {2}|^\w*Error: |^Serialized Error/.test(line)));
      }
      notes.push(...lines.filter((line) => line.startsWith('SKIPPED ')));
      outcomes.push(code === 0);
      resolve();
    });
  });
}
