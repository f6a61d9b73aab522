import type { BootTone } from './exit-log.ts';

export const SPINNER_FRAMES = ['|', '/', '-', '\\'] as const;
export const SPINNER_MS = 140;

export const SCRAMBLE_STEPS = 8;
export const SCRAMBLE_MS = 35;
const SCRAMBLE_GLYPHS = '0123456789ABCDEF#$%&';

const GAUGE_CELLS = 8;

export const EXIT_LOG_TONES: Readonly<Record<BootTone, string>> = {
  ok: 'var(--ink-success)',
  info: 'var(--ink-accent2)',
  warn: 'var(--ink-primary)',
};

/**
 * Randomises all but the first `keep` characters. Spaces and slashes are preserved, so that the text keeps its shape.
 */
export function scrambleText(text: string, keep: number): string {
  const scramble = (character: string, at: number) =>
    at < keep || character === ' ' || character === '/'
      ? character
      : (SCRAMBLE_GLYPHS[Math.floor(Math.random() * SCRAMBLE_GLYPHS.length)] ?? character);
  return Array.from(text, scramble).join('');
}

/** For example "[███░░░░░] 3/7". */
export function progressGauge(done: number, total: number): string {
  const full = total > 0 ? Math.min(GAUGE_CELLS, Math.round((done / total) * GAUGE_CELLS)) : 0;
  return `[${'█'.repeat(full)}${'░'.repeat(GAUGE_CELLS - full)}] ${done}/${total}`;
}

/** Parses a status such as "3/7". */
export function parseProgress(status: string): { done: number; total: number } | undefined {
  const [, done, total] = /^(\d+)\/(\d+)$/.exec(status) ?? [];
  return done && total ? { done: Number(done), total: Number(total) } : undefined;
}
