// The origin of a bridged message, according to its proxy tag (NIP-48).
import { parseUrl } from '#src/core/urls/parse-url.ts';
import type { BridgedLabel } from './types.ts';

const MARKER_LABELS: Readonly<Record<string, string>> = { activitypub: 'ActivityPub', atproto: 'ATProto', rss: 'RSS' };
const DISCORD_HOSTS = ['discord.com', 'discordapp.com'];

export const isDiscordHost = (host: string | undefined): boolean => !!host && DISCORD_HOSTS.includes(host);

/** Uses the first proxy tag with a usable name. A tag that only says "web" needs a URL for that. */
export function bridgedLabelOf(tags: readonly (readonly string[])[]): BridgedLabel | undefined {
  for (const [name, source = '', protocol = ''] of tags) {
    const marker = protocol.trim().toLowerCase();
    if (name !== 'proxy' || !source.trim() || !marker) continue;
    const link = parseUrl(source.trim());
    const place =
      link && /^https?:$/.test(link.protocol)
        ? { url: link.href, host: link.hostname.toLowerCase().replace(/^www\./, '') }
        : undefined;
    if (marker !== 'web') return { marker, label: MARKER_LABELS[marker] ?? marker, ...place };
    if (place) return { marker, label: isDiscordHost(place.host) ? 'Discord' : place.host, ...place };
  }
  return undefined;
}
