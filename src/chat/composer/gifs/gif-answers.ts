// Shared by the GIF services. Their responses are shown to the user and may be sent to others.
import { sanitizeMediaUrl } from '#src/core/urls/sanitize-url.ts';

export const GIFS_A_QUERY = 30;

const TIMEOUT_MS = 15_000;
const DEFAULT_SIZE = { width: 220, height: 160 };

/** `purpose` names the request in error messages. */
export async function fetchJson(url: URL, purpose: string, signal?: AbortSignal): Promise<unknown> {
  const signals = [AbortSignal.timeout(TIMEOUT_MS), ...(signal ? [signal] : [])];
  const response = await fetch(url, {
    credentials: 'omit',
    referrerPolicy: 'no-referrer',
    signal: AbortSignal.any(signals),
  });
  if (!response.ok) throw new Error(`${purpose} failed: ${response.status}`);
  return response.json();
}

/** Accepts only valid http and https URLs. */
export const fileUrl = (text: string | undefined): string | undefined =>
  text && /^https?:/i.test(text) ? sanitizeMediaUrl(text) : undefined;

export const sizeOf = (width: number | undefined, height: number | undefined) => ({
  width: width || DEFAULT_SIZE.width,
  height: height || DEFAULT_SIZE.height,
});
