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
 * What failed, in a line each: the last words of a run, since a log may be cut in the middle.
 * @type {string[]}
 */
const failures = [];
const outcomes = await Promise.all([
  ...CHECKS.map(([name, command]) => step(name, command)),
  step('unit and component tests', 'vitest run --project unit --project dom'),
]);
outcomes.push(await step('browser tests', 'vitest run --project browser'));
// Builds the program first, as people get it.
outcomes.push(await step('end-to-end tests', 'vitest run --project e2e'));

const failed = outcomes.filter((outcome) => !outcome).length;
console.log(`\n${[...new Set(failures)].join('\n')}\n${outcomes.length - failed} passed, ${failed} failed`);
process.exitCode = failed > 0 ? 1 : 0;

/**
 * @param {string} name
 * @param {string} command
 * @returns {Promise<boolean>}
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
      // Of what passed, the last lines tell how much ran.
      if (code === 0)
        console.log(`ok      ${name} (at ${seconds} s)\n${text.split('\n').slice(-8).join('\n').trimEnd()}`);
      else {
        console.log(`FAILED  ${name} (at ${seconds} s)\n${text}`);
        const lines = stripVTControlCharacters(text).split('\n');
        failures.push(
          `FAILED  ${name}`,
          ...lines.filter((line) => /^ FAIL {2}|^\w*Error: |^Serialized Error/.test(line)),
        );
      }
      resolve(code === 0);
    });
  });
}
