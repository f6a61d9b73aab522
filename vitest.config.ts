import { playwright } from '@vitest/browser-playwright';
import { defineConfig, mergeConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';
import { CHROMIUM_ARGS, chromiumPath } from './test/chromium.ts';
import { MissingPrograms } from './test/missing-programs.ts';
import viteConfig from './vite.config.ts';

/** Generous limits: a busy machine is no fault of the program. */
const PATIENT = { testTimeout: 300_000, hookTimeout: 180_000, expect: { poll: { timeout: 30_000 } } };

/** Beside other load a test can lose a moment that it waits for; a fault shows twice. */
const RETRY = { retry: 1 };

/** These last some minutes on any machine, though their files are short, so nobody should wait for them at the end. */
const SLOW =
  /\/test\/(storm\/|e2e\/(accounts|keys-in-tabs|messages|notifications|other-relays|relays|requests|seen-by-everybody|tabs)\.)/;

class SlowFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isSlow = ({ moduleId }: TestSpecification) => SLOW.test(moduleId);
    return (await super.sort(files)).toSorted((a, b) => Number(isSlow(b)) - Number(isSlow(a)));
  }
}

export default mergeConfig(
  viteConfig,
  defineConfig({
    test: {
      reporters: ['default', new MissingPrograms()],
      sequence: { sequencer: SlowFirst },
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
            setupFiles: ['test/patience.ts', 'test/this-machine.ts'],
            environment: 'node',
            include: ['src/**/*.test.ts', 'test/network/**/*.test.ts'],
            exclude: ['src/**/*.{dom,browser}.test.ts'],
          },
        },
        {
          extends: true,
          test: {
            name: 'dom',
            ...PATIENT,
            ...RETRY,
            environment: 'happy-dom',
            setupFiles: ['test/patience.ts', 'test/this-machine.ts', 'test/dom.ts'],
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
            globalSetup: ['test/e2e/network.ts'],
            // Most files have two or three devices, each of which keeps more than one core busy.
            maxWorkers: '50%',
            ...PATIENT,
            // Several browsers lose more moments than one; a fault shows each time.
            retry: 2,
          },
        },
      ],
    },
  }),
);
