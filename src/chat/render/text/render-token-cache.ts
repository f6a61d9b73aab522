import { BoundedMap } from '#src/core/bounded-map.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import type { MessageToken } from './types.ts';

interface CachedTokens {
  readonly content: string;
  readonly tokens: readonly MessageToken[];
}

/** Cached tokens of rendered messages. Keys end with ":" and the event's id. */
export const renderTokenCache = new BoundedMap<string, CachedTokens>(800);

export function cacheRenderTokens<Tokens extends readonly MessageToken[]>(
  key: string,
  content: string,
  tokens: Tokens,
): Tokens {
  if (renderTokenCache.size === 0) registerExitReset('render tokens', () => renderTokenCache.clear());
  renderTokenCache.set(key, { content, tokens });
  return tokens;
}

/** Call this when a message is deleted from the device. */
export function forgetRenderCacheFor(eventId: string): void {
  for (const key of renderTokenCache.keys()) if (key.endsWith(`:${eventId}`)) renderTokenCache.delete(key);
}
