import { randomId } from '#src/accounts/signers/random-id.ts';
import { getBuildConfig } from '#src/core/config/build-config.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { KLIPY_CUSTOMER_KEY } from '#src/core/names/storage-keys.ts';
import { dropped, either, number, object, text, valueOf } from '#src/core/shapes.ts';
import type { Gif } from '#src/personal/gifs/gif.ts';
import { fetchJson, fileUrl, GIFS_A_QUERY, sizeOf } from './gif-answers.ts';
import type { GifService } from './types.ts';

const FILE = dropped(object({ url: dropped(text), width: dropped(number), height: dropped(number) }));
const FILES = dropped(object({ gif: FILE, mp4: FILE }));
const ITEM = object({
  type: dropped(text),
  slug: dropped(text),
  id: dropped(either(text, number)),
  title: dropped(text),
  file: object({ hd: FILES, md: FILES, sm: FILES, xs: FILES }),
});

const apiKey = (): string => getBuildConfig('KLIPY_API_KEY')?.trim() ?? '';
export const isKlipyConfigured = (): boolean => apiKey() !== '';

const addressOf = (...path: readonly string[]): URL => {
  if (!isKlipyConfigured()) throw new Error('KLIPY API key is not configured');
  const parts = [apiKey(), 'gifs', ...path].map(encodeURIComponent);
  return new URL(`/api/v1/${parts.join('/')}`, getBuildConfig('KLIPY_ORIGIN'));
};

/** Only used by deployments with an API key. */
export const KLIPY: GifService = {
  id: 'klipy',
  name: 'KLIPY',
  async find(query, signal) {
    const endpoint = query ? 'search' : 'trending';
    const url = addressOf(endpoint);
    url.searchParams.set('page', '1');
    url.searchParams.set('per_page', String(GIFS_A_QUERY));
    url.searchParams.set('customer_id', customerId());
    url.searchParams.set('locale', navigator.language || 'en');
    if (query) url.searchParams.set('q', query);
    const answer = (await fetchJson(url, `KLIPY ${endpoint}`, signal)) as { readonly data?: unknown } | null;
    const data = Array.isArray(answer?.data) ? answer.data : (answer?.data as { readonly data?: unknown } | null)?.data;
    return Array.isArray(data) ? data.flatMap(readItem) : [];
  },
};

/** Reports to the service which GIF was sent, as it asks for. Nothing waits for this. */
export async function trackKlipyShare(gifId: string): Promise<void> {
  if (!gifId || !isKlipyConfigured()) return;
  try {
    const response = await fetch(addressOf('share', gifId), {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      credentials: 'omit',
      referrerPolicy: 'no-referrer',
      body: JSON.stringify({ customer_id: customerId() }),
    });
    if (!response.ok) console.warn(`KLIPY share tracking failed: ${response.status}`);
  } catch (error) {
    console.warn('KLIPY share tracking failed:', error);
  }
}

function readItem(input: unknown): Gif[] {
  const item = valueOf(ITEM, input);
  if (!item || item.type === 'ad') return [];
  const { hd, md, sm, xs } = item.file;
  const largest = [hd, md, sm, xs].map((files) => files?.gif).find((file) => file?.url);
  const id = item.slug || String(item.id ?? '');
  const url = fileUrl(largest?.url);
  if (!id || !url) return [];
  const previews = new Set([xs, sm, md, hd].flatMap((files) => fileUrl(files?.mp4?.url) ?? []));
  return [
    {
      id,
      title: item.title ?? '',
      url,
      ...(previews.size > 0 && { previewSources: [...previews].map((src) => ({ src, type: 'video/mp4' })) }),
      ...sizeOf(largest?.width, largest?.height),
    },
  ];
}

/** The id on devices that can't store it. */
let unstored: string | undefined;

function customerId(): string {
  const known = readLocal(KLIPY_CUSTOMER_KEY) ?? unstored;
  if (known) return known;
  const created = randomId();
  if (!writeLocal(KLIPY_CUSTOMER_KEY, created)) unstored = created;
  return created;
}
