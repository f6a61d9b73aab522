import { type Browser, chromium } from 'playwright-core';
import { CHROMIUM_ARGS, chromiumPath } from '../../chromium.ts';

/**
 * Most pages of these tests live for a few seconds. Browsers normally compile the WebAssembly for signatures a second
 * time with optimizations. That is a tenth of the work of a first visit, and doesn't pay off in such a short time.
 */
const COMPILE_ENGINE_ONCE = '--js-flags=--liftoff-only';

/** How long pages may take for each step, because other tests keep the machine busy. */
export const PATIENCE_MS = 90_000;

/** Launches a browser for many short visits. Tests that measure time launch theirs without this option. */
export async function openBrowser(...args: readonly string[]): Promise<Browser> {
  const options = [...CHROMIUM_ARGS, COMPILE_ENGINE_ONCE, ...args];
  const browser = await chromium.launch({ executablePath: chromiumPath(), args: options });
  browser.on('context', (device) => device.setDefaultTimeout(PATIENCE_MS));
  return browser;
}
