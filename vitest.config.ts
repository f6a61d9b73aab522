import { playwright } from '@vitest/browser-playwright';
import { defineConfig, mergeConfig } from 'vitest/config';
import { CHROMIUM_ARGS, chromiumPath } from './test/chromium.ts';
import viteConfig from './vite.config.ts';

/** Generous limits: a busy machine is no fault of the program. */
const PATIENT = { testTimeout: 60_000, hookTimeout: 120_000, expect: { poll: { timeout: 15_000 } } };

/** A real browser beside other load can lose a moment that a test waits for; a fault shows twice. */
const RETRY = { retry: 1 };

export default mergeConfig(
  viteConfig,
  defineConfig({
    test: {
      projects: [
        {
          extends: true,
          test: {
            name: 'unit',
            ...PATIENT,
            setupFiles: ['test/patience.ts'],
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
            environment: 'happy-dom',
            setupFiles: ['test/patience.ts', 'test/dom.ts'],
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
            // All files share one origin, and with it the browser's storage.
            fileParallelism: false,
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
            include: ['test/e2e/**/*.e2e.ts'],
            globalSetup: ['test/e2e/network.ts'],
            ...PATIENT,
            ...RETRY,
          },
        },
      ],
    },
  }),
);
