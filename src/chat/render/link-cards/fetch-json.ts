import { valueOf, type Shape } from '#src/core/shapes.ts';

/** A service that never answers would hold up the cards of the message's other links. */
const LIMIT_MS = 15_000;

/** An answer of this shape; null for every other one, and when there is none. */
export async function fetchJson<Value>(url: string, shape: Shape<Value>, signal: AbortSignal): Promise<Value | null> {
  try {
    const response = await fetch(url, {
      signal: AbortSignal.any([signal, AbortSignal.timeout(LIMIT_MS)]),
      headers: { Accept: 'application/json' },
      credentials: 'omit',
      referrerPolicy: 'no-referrer',
    });
    return response.ok ? (valueOf(shape, await response.json()) ?? null) : null;
  } catch {
    return null; // Without a card the link still leads there.
  }
}
