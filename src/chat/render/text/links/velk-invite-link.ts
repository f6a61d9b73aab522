import { normalizeRelayUrl, relayToHttpUrl } from '#src/core/config/relay-url.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { decodeSegment } from './decode-segment.ts';

/** An invite to a velk server: a relay that also responds over HTTP on the same host. */
export interface VelkInvite {
  /** Including the port. */
  readonly host: string;
  readonly code: string;
  readonly relayUrl: RelayUrl;
  readonly origin: string;
}

export const isVelkInviteLink = (text: string): boolean => parseVelkInviteLink(text) !== undefined;

export function parseVelkInviteLink(text: string): VelkInvite | undefined {
  if (!text.includes('/invite/')) return undefined;
  const url = parseUrl(text.trim());
  const code = decodeSegment(/^\/invite\/([^/]+)$/.exec(url?.pathname ?? '')?.[1] ?? '');
  // An naddr in this position belongs to an invite to an encrypted community.
  if (!url || !/^https?:$/.test(url.protocol) || !code || /^naddr1[02-9ac-hj-np-z]+$/i.test(code)) return undefined;
  const named = url.searchParams.get('r')?.trim();
  // Local hosts have no certificate, so they are contacted without TLS.
  const relayUrl = normalizeRelayUrl((named || url.origin).replace(/^http(s?):\/\//i, 'ws$1://'));
  const home = named ? parseUrl(relayToHttpUrl(relayUrl ?? '')) : url;
  return relayUrl && home && { host: home.host, code, relayUrl, origin: home.origin };
}
