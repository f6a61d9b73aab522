// Tests wait this long for things that are slow on a busy machine. What takes longer has failed.
import { vi } from 'vitest';

const PATIENCE_MS = 30_000;
const { waitFor, waitUntil } = vi;

const patient = (options: number | object = {}) =>
  typeof options === 'number' ? options : { timeout: PATIENCE_MS, ...options };

vi.waitFor = (callback, options) => waitFor(callback, patient(options));
vi.waitUntil = (callback, options) => waitUntil(callback, patient(options));
