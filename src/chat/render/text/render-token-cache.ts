import { registerExitReset } from '#src/core/exit-resets.ts';
import type { MessageToken } from './types.ts';

const MAX_ENTRIES = 800;

interface CachedTokens {
  readonly content: string;
  readonly tokens: readonly MessageToken[];
}

/** Tokens of messages already shown, under keys that end with ":" and the event's id. */
export const renderTokenCache = new Map<string, CachedTokens>();

/** Keeps the tokens of a text; the oldest go when there are too many. */
export function cacheRenderTokens<Tokens extends readonly MessageToken[]>(
  key: string,
  content: string,
  tokens: Tokens,
): Tokens {
  if (renderTokenCache.size === 0) registerExitReset('render tokens', () => renderTokenCache.clear());
  if (renderTokenCache.size >= MAX_ENTRIES && !renderTokenCache.has(key)) {
    const oldest = renderTokenCache.keys().next();
    if (!oldest.done) renderTokenCache.delete(oldest.value);
  }
  renderTokenCache.set(key, { content, tokens });
  return tokens;
}

/** For a message that leaves this device. */
export function forgetRenderCacheFor(eventId: string): void {
  for (const key of renderTokenCache.keys()) if (key.endsWith(`:${eventId}`)) renderTokenCache.delete(key);
}
