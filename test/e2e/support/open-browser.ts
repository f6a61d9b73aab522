import { type Browser, chromium } from 'playwright-core';
import { CHROMIUM_ARGS, chromiumPath } from '../../chromium.ts';

/**
 * Most pages of these tests live for a few seconds. Browsers normally compile the WebAssembly for signatures a second
 * time with optimizations. That is a tenth of the work of a first visit, and doesn't pay off in such a short time.
 */
const COMPILE_ENGINE_ONCE = '--js-flags=--liftoff-only';

/** Launches a browser for many short visits. Tests that measure time launch theirs without this option. */
export const openBrowser = (...args: readonly string[]): Promise<Browser> =>
  chromium.launch({ executablePath: chromiumPath(), args: [...CHROMIUM_ARGS, COMPILE_ENGINE_ONCE, ...args] });
