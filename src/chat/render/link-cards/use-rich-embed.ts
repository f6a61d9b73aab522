import { useQuery } from '@tanstack/react-query';
import { linkPreviewUrl } from '#src/core/config/build-config.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { displayHost } from '#src/core/urls/sanitize-url.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { findBlueskyPost } from './bluesky-post.ts';
import { findGitHubPage } from './github-page.ts';
import { findHackerNewsItem } from './hacker-news-item.ts';
import { fetchLinkPreview, hasOembedOfItsOwn, oembedToEmbed } from './oembed.ts';
import type { FindEmbed, RichEmbed } from './rich-embed.ts';
import { findWikipediaPage } from './wikipedia-page.ts';

/** Key for a page's own description, or `null`. */
const linkPreviewKey = (url: string) => ['link-preview', url] as const;
/** Key for a link preview, whose texts are in this language. */
const richEmbedKey = (url: string, locale: string) => ['rich-embed', url, locale] as const;

const HOUR_MS = 3_600_000;
/** Failures are cached like results, so that no requests are made while the device is offline. */
const KEPT = { gcTime: 24 * HOUR_MS, retry: false, networkMode: 'online' } as const;

/** The page's own description, for embedded players. */
export const useLinkPreview = (url: string) =>
  useQuery({
    ...KEPT,
    queryKey: linkPreviewKey(url),
    enabled: url !== '',
    queryFn: ({ signal }) => fetchLinkPreview(url, signal),
    staleTime: HOUR_MS,
  });

/** The preview of a page, or `null` if there is none. */
export function useRichEmbed(url: string) {
  const { locale } = useAppIntl();
  return useQuery({
    ...KEPT,
    queryKey: richEmbedKey(url, locale),
    enabled: url !== '' && canHavePreview(url),
    queryFn: ({ signal }) => fetchRichEmbed(url, signal),
    staleTime: HOUR_MS / 6,
  });
}

export async function fetchRichEmbed(url: string, signal: AbortSignal): Promise<RichEmbed | null> {
  const [known, preview] = await Promise.all([findSiteEmbed(url)?.(signal), fetchLinkPreview(url, signal)]);
  const page = preview && oembedToEmbed(preview);
  if (!known) return page && { ...page, host: displayHost(url) };
  return known.images.length > 0 || !page ? known : { ...known, images: page.images };
}

/** Whether the preview comes from the page's own site, which then learns who reads the link. */
export const isSiteAsked = (url: string): boolean => findSiteEmbed(url) !== undefined || hasOembedOfItsOwn(url);

/** Whether there is anybody to ask for a preview. */
const canHavePreview = (url: string): boolean => isSiteAsked(url) || linkPreviewUrl(url) !== undefined;

function findSiteEmbed(address: string): ReturnType<FindEmbed> {
  const url = parseUrl(address);
  if (!url) return undefined;
  return findBlueskyPost(url) ?? findGitHubPage(url) ?? findWikipediaPage(url) ?? findHackerNewsItem(url);
}
