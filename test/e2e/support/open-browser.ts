import { type Browser, chromium } from 'playwright-core';
import { CHROMIUM_ARGS, chromiumPath } from '../../chromium.ts';

/**
 * Most pages of these tests live for some seconds. Compiling the engine for signatures twice, as browsers do, is a tenth of
 * the work of a first visit, and never pays off in that time.
 */
const COMPILE_ENGINE_ONCE = '--js-flags=--liftoff-only';

/** A browser for many short visits. Where time is measured, it runs as people have it. */
export const openBrowser = (...args: readonly string[]): Promise<Browser> =>
  chromium.launch({ executablePath: chromiumPath(), args: [...CHROMIUM_ARGS, COMPILE_ENGINE_ONCE, ...args] });
