import { BoundedMap } from '#src/core/bounded-map.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import type { MessageToken } from './types.ts';

interface CachedTokens {
  readonly content: string;
  readonly tokens: readonly MessageToken[];
}

/** Tokens of messages already shown, under keys that end with ":" and the event's id. */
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

/** For a message that leaves this device. */
export function forgetRenderCacheFor(eventId: string): void {
  for (const key of renderTokenCache.keys()) if (key.endsWith(`:${eventId}`)) renderTokenCache.delete(key);
}
