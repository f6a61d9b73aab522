import { useState, type ReactNode } from 'react';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { SiteLabel } from '#src/shell/ui/settings/site-label.tsx';
import { PlainImage } from '#src/media/pictures/still-aware-image.tsx';

export interface MediaServerLabelProps {
  readonly url: string;
  /** Shown before and after the address: whether the server answers, and how fast. */
  readonly light?: ReactNode;
  readonly latency?: ReactNode;
}

export function MediaServerLabel({ url, light, latency }: MediaServerLabelProps) {
  const [failed, setFailed] = useState(0);
  const iconUrl = faviconCandidates(url)[failed];
  return (
    <SiteLabel
      host={serverDisplayHost(url)}
      icon={iconUrl && <PlainImage src={iconUrl} alt="" className="size-4" onError={() => setFailed(failed + 1)} />}
    >
      {light}
      <span className="truncate">{url}</span>
      {latency}
    </SiteLabel>
  );
}

const serverDisplayHost = (url: string): string =>
  parseUrl(url)?.host || url.replace(/^https?:\/\//i, '').replace(/\/+$/, '');

/** A server on a subdomain often only has the icon of the main site. */
export function faviconCandidates(url: string): string[] {
  const { hostname, origin } = parseUrl(url) ?? {};
  if (!hostname) return [];
  const labels = hostname.split('.');
  const isAddress = /^[\d.]+$/.test(hostname) || hostname.includes(':');
  const parent = labels.length > 2 && !isAddress ? [`https://${labels.slice(-2).join('.')}/favicon.ico`] : [];
  return [`${origin}/favicon.ico`, ...parent];
}
