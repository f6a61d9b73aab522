// Installs what the scripts need on a new machine, without prompting.
import { spawn, spawnSync } from 'node:child_process';
import { accessSync, constants, statSync } from 'node:fs';
import { delimiter, join } from 'node:path';

/** Installs the npm packages if they are missing or older than the lock file. */
export function ensurePackages() {
  if (modifiedMs('node_modules/.package-lock.json') >= modifiedMs('package-lock.json')) return;
  // Warnings would only be about packages for browsers, some of which ask for a newer Node.
  run('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error']);
}

/** Installs a browser for the tests with the system's package manager, if that is possible. */
export function ensureChromium() {
  if (process.env.CHROMIUM || ['chromium', 'chromium-browser', 'google-chrome'].some(isOnPath)) return;
  if (!canInstall()) {
    throw new Error('The browser tests need Chromium: install it, or set CHROMIUM to its path.');
  }
  run('apt-get', ['update', '-qq'], QUIETLY);
  run('apt-get', ['install', '-y', '-qq', 'chromium'], QUIETLY);
}

/**
 * Installs Firefox and a sound server in the background, for a single test. Nothing waits for them: other tests run
 * first, and this one is skipped if the programs are still missing.
 */
export function bringFirefox() {
  if (['firefox-esr', 'pulseaudio'].every(isOnPath) || !canInstall()) return;
  const command = 'apt-get update && apt-get install -y --no-install-recommends firefox-esr pulseaudio';
  spawn('sh', ['-c', command], { stdio: 'ignore', detached: true, env: QUIETLY }).unref();
}

const QUIETLY = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };

const canInstall = () => process.getuid?.() === 0 && isOnPath('apt-get');

/**
 * @param {string} command
 * @param {string[]} args
 */
function run(command, args, env = process.env) {
  console.log(`> ${command} ${args.join(' ')}`);
  const { status } = spawnSync(command, args, { stdio: ['ignore', 'inherit', 'inherit'], env });
  if (status !== 0) throw new Error(`${command} failed; its messages stand above.`);
}

/** @param {string} file */
function modifiedMs(file) {
  return statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0;
}

/** @param {string} command */
function isOnPath(command) {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, command), constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}
