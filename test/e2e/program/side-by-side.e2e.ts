// `npm start` and `npm run dev` run side by side on one machine, and end completely when they are stopped.
import { type ChildProcess, spawn } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { afterEach, expect, test, vi } from 'vitest';
import type { NetworkInfo } from '../../network/network.ts';
import { openBrowser } from '../support/open-browser.ts';
import { freePortBase } from '../support/free-port-base.ts';

const started: ChildProcess[] = [];

/** Starts the script in its own process group, so that all its child processes can be found. */
function npmRun(script: 'start' | 'dev', portBase: number): ChildProcess {
  const env = { ...process.env, OSTREL_PORT_BASE: String(portBase) };
  const child = spawn('npm', ['run', script], { detached: true, stdio: 'ignore', env });
  started.push(child);
  return child;
}

/** A process group exists as long as one process is in it. */
function isAlive({ pid = 0 }: ChildProcess): boolean {
  try {
    return process.kill(-pid, 0);
  } catch {
    return false;
  }
}

afterEach(() => {
  for (const { pid = 0 } of started.splice(0).filter(isAlive)) process.kill(-pid, 'SIGKILL');
});

/** Other tests may keep the machine busy. */
const PATIENCE_MS = 200_000;

/** Resolves to the network's description as soon as all its servers answer. */
async function infoOf(portBase: number): Promise<NetworkInfo> {
  const text = await vi.waitFor(() => readFile(`.local/${portBase}/network.json`, 'utf8'), { timeout: PATIENCE_MS });
  return JSON.parse(text) as NetworkInfo;
}

test(
  'two local networks run at the same time, and stopping one ends all of its processes only',
  { timeout: 2 * PATIENCE_MS },
  async () => {
    const first = await freePortBase();
    let second = first;
    while (second === first) second = await freePortBase();
    const networks = [npmRun('start', first), npmRun('dev', second)] as const;
    const [one, other] = await Promise.all([first, second].map(infoOf));
    expect(one?.app).not.toBe(other?.app);

    networks[0].kill('SIGTERM');
    await expect.poll(() => isAlive(networks[0])).toBe(false);
    await expect(fetch(one!.app)).rejects.toThrow('fetch failed');
    expect(await (await fetch(`${other!.app}/env.js`)).text()).toContain(other!.relays.join());
    const browser = await openBrowser();
    const page = await browser.newPage();
    await page.goto(other!.app, { timeout: PATIENCE_MS });
    await page.getByRole('button', { name: 'Enter OSTREL' }).waitFor({ timeout: PATIENCE_MS });
    await browser.close();

    networks[1].kill('SIGTERM');
    await expect.poll(() => isAlive(networks[1])).toBe(false);
  },
);
