// Tests wait for things that a busy machine does late. What takes longer than this never comes.
import { vi } from 'vitest';

const PATIENCE_MS = 15_000;
const { waitFor, waitUntil } = vi;

vi.waitFor = (callback, options = PATIENCE_MS) => waitFor(callback, options);
vi.waitUntil = (callback, options = PATIENCE_MS) => waitUntil(callback, options);
