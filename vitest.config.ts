import { availableParallelism } from 'node:os';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig, mergeConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';
import { CHROMIUM_ARGS, chromiumPath } from './test/chromium.ts';
import { orderForCommit } from './test/e2e-order.ts';
import { RunNotes } from './test/run-notes.ts';
import viteConfig from './vite.config.ts';

/** Generous time-outs, because a busy machine isn't a fault of the app. */
const PATIENT = { testTimeout: 300_000, hookTimeout: 180_000, expect: { poll: { timeout: 30_000 } } };

/**
 * These many small files start faster in threads than in processes, by a quarter. Half of the slow ones wait for a
 * relay or a clock, so more workers than cores are used.
 */
const SMALL = { pool: 'threads', maxWorkers: Math.ceil(availableParallelism() * 1.5) } as const;

/** On a busy machine, a test can miss the moment that it waits for. Real faults appear twice. */
const RETRY = { retry: 1 };

/** These take several minutes on any machine although their files are short, so they run early. */
const SLOW =
  /\/test\/(storm\/|e2e\/\w+\/(accounts|keys-in-tabs|messages|notifications|other-relays|relays|requests|seen-by-everybody|tabs|whole-move)\.)/;
/** These mostly wait for a clock. If they ran at the same time, the machine would be idle. */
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
    // The last of them starts when half of the others are done.
    const gap = Math.ceil(others.length / (2 * waiting.length));
    const early = others.flatMap((file, index) => [...(index % gap === 0 ? waiting.splice(0, 1) : []), file]);
    return [...early, ...waiting];
  }
}

/**
 * Each project transforms the sources separately, one file at a time, so starting only with files of one project would
 * be slow.
 */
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
      // Caches transformed files, so that unchanged ones aren't transformed again.
      experimental: { fsModuleCache: true },
      // The first page waits until all packages are bundled for the browser.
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
          // If a package were only discovered later, the page would reload during a test.
          optimizeDeps: { entries: ['src/**/*.{ts,tsx}'] },
          test: {
            name: 'browser',
            ...PATIENT,
            ...RETRY,
            // Clicks and assertions about elements wait until the test’s time is up, so each fault takes this long.
            testTimeout: 60_000,
            setupFiles: ['test/patience.ts', 'test/browser.ts'],
            include: ['src/**/*.browser.test.{ts,tsx}'],
            // Each worker has its own browser context, and so its own storage. A page uses more than one core.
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
            // Most files run two or three devices, each of which uses more than one core.
            maxWorkers: Math.ceil(availableParallelism() * 0.6),
            ...PATIENT,
            // With several browsers it is more likely that one misses a moment. Real faults appear each time.
            retry: 2,
          },
        },
      ],
    },
  }),
);
