import { availableParallelism } from 'node:os';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig, mergeConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';
import { CHROMIUM_ARGS, chromiumPath } from './test/chromium.ts';
import { orderForCommit } from './test/e2e-order.ts';
import { RunNotes } from './test/run-notes.ts';
import viteConfig from './vite.config.ts';

/** Generous limits: a busy machine is no fault of the program. */
const PATIENT = { testTimeout: 300_000, hookTimeout: 180_000, expect: { poll: { timeout: 30_000 } } };

/**
 * In a thread each of these many small files starts in three quarters of the time that a process takes. Half of the long ones
 * wait for a relay or a clock, and others run meanwhile.
 */
const SMALL = { pool: 'threads', maxWorkers: Math.ceil(availableParallelism() * 1.5) } as const;

/** Beside other load a test can lose a moment that it waits for; a fault shows twice. */
const RETRY = { retry: 1 };

/** These last some minutes on any machine, though their files are short, so nobody should wait for them at the end. */
const SLOW =
  /\/test\/(storm\/|e2e\/\w+\/(accounts|keys-in-tabs|messages|notifications|other-relays|relays|requests|seen-by-everybody|tabs)\.)/;
/** These mostly wait for a clock. Side by side they would leave the machine idle. */
const WAITING = [
  /\/(community-duties|group-messages|legacy-source|moderation|read-planes|received|refound-community)\.(dom\.)?test/,
  /\/(rekey-channel|restoring|send-channel-message|slow-relays|sync-channel-round|two-(devices|players))\.(dom\.)?test/,
];

class LongOnesEarly extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    if (process.env.TESTS_UNTIL_MS) return orderForCommit(files, ({ moduleId }) => moduleId);
    const isSlow = ({ moduleId }: TestSpecification) => SLOW.test(moduleId);
    const isWaiting = ({ moduleId }: TestSpecification) => WAITING.some((names) => names.test(moduleId));
    const sorted = (await super.sort(files)).toSorted((a, b) => Number(isSlow(b)) - Number(isSlow(a)));
    const waiting = sorted.filter(isWaiting);
    const others = mixProjects(sorted.filter((file) => !isWaiting(file)));
    // The last of them begins when half of the others are done.
    const gap = Math.ceil(others.length / (2 * waiting.length));
    const early = others.flatMap((file, index) => [...(index % gap === 0 ? waiting.splice(0, 1) : []), file]);
    return [...early, ...waiting];
  }
}

/** Sources are translated for each project by itself, and only one at a time: whoever begins with a project waits. */
function mixProjects(files: readonly TestSpecification[]): TestSpecification[] {
  const counts = new Map<string, number>();
  const placed = files.map((file) => {
    const place = counts.get(file.project.name) ?? 0;
    counts.set(file.project.name, place + 1);
    return { file, place };
  });
  const shareOf = ({ file, place }: (typeof placed)[number]) => place / counts.get(file.project.name)!;
  return placed.toSorted((a, b) => shareOf(a) - shareOf(b)).map(({ file }) => file);
}

export default mergeConfig(
  viteConfig,
  defineConfig({
    test: {
      reporters: ['default', new RunNotes()],
      sequence: { sequencer: LongOnesEarly },
      // What has not changed since the last run is not translated again.
      experimental: { fsModuleCache: true },
      // The first page waits until all packages for the browser are bundled.
      browser: { connectTimeout: 300_000 },
      projects: [
        {
          extends: true,
          test: {
            name: 'unit',
            ...PATIENT,
            ...RETRY,
            ...SMALL,
            setupFiles: ['test/patience.ts', 'test/this-machine.ts', 'test/engine-file.ts', 'test/own-channels.ts'],
            environment: 'node',
            include: ['src/**/*.test.ts', 'test/network/**/*.test.ts', 'scripts/**/*.test.ts'],
            exclude: ['src/**/*.{dom,browser}.test.ts'],
          },
        },
        {
          extends: true,
          test: {
            name: 'dom',
            ...PATIENT,
            ...RETRY,
            ...SMALL,
            environment: 'happy-dom',
            setupFiles: [
              'test/patience.ts',
              'test/this-machine.ts',
              'test/engine-file.ts',
              'test/own-channels.ts',
              'test/dom.ts',
            ],
            include: ['src/**/*.dom.test.{ts,tsx}'],
          },
        },
        {
          extends: true,
          // Found late, a package would reload the page in the middle of a test.
          optimizeDeps: { entries: ['src/**/*.{ts,tsx}'] },
          test: {
            name: 'browser',
            ...PATIENT,
            ...RETRY,
            setupFiles: ['test/patience.ts', 'test/browser.ts'],
            include: ['src/**/*.browser.test.{ts,tsx}'],
            // Each worker has a browser context, and with it a storage, of its own. A page keeps more than one core busy.
            maxWorkers: '50%',
            sequence: { groupOrder: 1 },
            browser: {
              enabled: true,
              headless: true,
              screenshotFailures: false,
              provider: playwright({ launchOptions: { executablePath: chromiumPath(), args: CHROMIUM_ARGS } }),
              instances: [{ browser: 'chromium' }],
            },
          },
        },
        {
          extends: true,
          test: {
            name: 'e2e',
            environment: 'node',
            include: ['test/{e2e,storm}/**/*.e2e.ts'],
            globalSetup: ['test/e2e/support/network.ts'],
            runner: 'test/timed-runner.ts',
            // Most files have two or three devices, each of which keeps more than one core busy.
            maxWorkers: Math.ceil(availableParallelism() * 0.6),
            ...PATIENT,
            // Several browsers lose more moments than one; a fault shows each time.
            retry: 2,
          },
        },
      ],
    },
  }),
);
