import { type Browser, chromium } from 'playwright-core';
import { CHROMIUM_ARGS, chromiumPath } from '../chromium.ts';

/**
 * Most pages of these tests live for some seconds, in which code that is compiled twice never earns its second time: that
 * was a seventh of the work of a first visit.
 */
const COMPILE_ONCE = '--js-flags=--no-opt,--no-maglev,--liftoff-only';

/** A browser for many short visits. Where time is measured, it runs as people have it. */
export const openBrowser = (...args: readonly string[]): Promise<Browser> =>
  chromium.launch({ executablePath: chromiumPath(), args: [...CHROMIUM_ARGS, COMPILE_ONCE, ...args] });
