import { valueOf, type Shape } from '#src/core/shapes.ts';
import { withoutDirectionOverrides } from '#src/chat/render/text/direction-overrides.ts';

/** An unresponsive service must not block the cards of the message's other links. */
const LIMIT_MS = 15_000;

/** Fetches JSON of the given shape; null if that fails. */
export async function fetchJson<Value>(url: string, shape: Shape<Value>, signal: AbortSignal): Promise<Value | null> {
  try {
    const response = await fetch(url, {
      signal: AbortSignal.any([signal, AbortSignal.timeout(LIMIT_MS)]),
      headers: { Accept: 'application/json' },
      credentials: 'omit',
      referrerPolicy: 'no-referrer',
    });
    return response.ok ? (valueOf(shape, JSON.parse(await response.text(), withPlainText)) ?? null) : null;
  } catch {
    return null; // Without a card, the link still works.
  }
}

const withPlainText = (_: string, value: unknown): unknown =>
  typeof value === 'string' ? withoutDirectionOverrides(value) : value;
