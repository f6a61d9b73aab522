// Where a bridged message comes from, by its NIP-48 proxy tag.
import { parseUrl } from '#src/core/urls/parse-url.ts';
import type { BridgedLabel } from './types.ts';

const MARKER_LABELS: Readonly<Record<string, string>> = { activitypub: 'ActivityPub', atproto: 'ATProto', rss: 'RSS' };
const DISCORD_HOSTS = ['discord.com', 'discordapp.com'];

export const isDiscordHost = (host: string | undefined): boolean => !!host && DISCORD_HOSTS.includes(host);

/** The first proxy tag that says enough. One that only says "web" needs an address to name. */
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
