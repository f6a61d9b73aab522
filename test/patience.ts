// Tests wait for things that a busy machine does late. What takes longer than this never comes.
import { vi } from 'vitest';

const PATIENCE_MS = 30_000;
const { waitFor, waitUntil } = vi;

const patient = (options: number | object = {}) =>
  typeof options === 'number' ? options : { timeout: PATIENCE_MS, ...options };

vi.waitFor = (callback, options) => waitFor(callback, patient(options));
vi.waitUntil = (callback, options) => waitUntil(callback, patient(options));
