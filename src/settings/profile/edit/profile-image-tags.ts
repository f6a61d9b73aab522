// Descriptions of a profile's images in its tags. Others use them to verify the images and to show a placeholder.
import type { ProfileParts } from '#src/accounts/lists/profile/change-profile.ts';
import { mediaHashOfUrl, sha256Hex } from '#src/core/media/media-hash.ts';
import { policyMediaUrl, type MediaPolicy } from '#src/core/media/media-policy.ts';
import { readResponseCapped } from '#src/core/media/read-response-capped.ts';
import { buildImetaTag, imetaTagUrl, profileImetaTags, tagsWithoutImeta } from '#src/core/profiles/imeta.ts';
import { sanitizeUrl } from '#src/core/urls/sanitize-url.ts';
import { blurhashOf } from '#src/media/prepare/blurhash-of.ts';

const IMETA_FETCH_MAX_BYTES = 20 * 2 ** 20;
const IMETA_FETCH_TIMEOUT_MS = 10_000;

type Tags = ProfileParts['tags'];

/** The tags of a profile's next version. `images` describes images that the previous version may not have. */
export function editionTags(before: ProfileParts, content: ProfileParts['content'], images: Tags): Tags {
  const names = new Set([...Object.keys(before.content), ...Object.keys(content)]);
  const { picture, banner } = content;
  const pictures = {
    ...(typeof picture === 'string' && { picture }),
    ...(typeof banner === 'string' && { banner }),
  };
  return [...tagsWithoutImeta(before.tags, names), ...profileImetaTags(pictures, [...images, ...before.tags])];
}

/** Creates descriptions for images without one. Images that can't be loaded in time are left out. */
export async function describeImages(urls: readonly string[], known: Tags, policy: MediaPolicy): Promise<string[][]> {
  const missing = urls.filter((url) => url && !known.some((tag) => imetaTagUrl(tag) === url));
  const signal = AbortSignal.timeout(IMETA_FETCH_TIMEOUT_MS);
  const found = await Promise.all(missing.map((url) => describeImage(url, policy, signal).catch(() => undefined)));
  return found.filter((tag) => tag !== undefined);
}

async function describeImage(url: string, policy: MediaPolicy, signal: AbortSignal): Promise<string[] | undefined> {
  const source = policyMediaUrl(sanitizeUrl(url), policy);
  if (!source) return undefined;
  const response = await fetch(source, { signal, credentials: 'omit', referrerPolicy: 'no-referrer' });
  if (!response.ok) return undefined;
  const bytes = await readResponseCapped(response, IMETA_FETCH_MAX_BYTES);
  const hash = await sha256Hex(bytes);
  if ((mediaHashOfUrl(url) ?? hash) !== hash) return undefined;
  const type = response.headers.get('content-type')?.split(';')[0]?.trim().toLowerCase() ?? '';
  const bitmap = await createImageBitmap(new Blob([bytes], { type }));
  const tag = buildImetaTag([
    ['url', url],
    ['m', type.startsWith('image/') ? type : undefined],
    ['x', hash],
    ['size', String(bytes.length)],
    ['dim', `${bitmap.width}x${bitmap.height}`],
    ['blurhash', blurhashOf(bitmap)],
  ]);
  bitmap.close();
  return tag;
}
