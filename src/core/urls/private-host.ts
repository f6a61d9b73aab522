import { getBuildList } from '../config/build-config.ts';
import { parseUrl } from './parse-url.ts';

/** The relays and media servers of a build that runs all of them on this machine. Published builds never set them. */
const LOCAL_HOSTS: ReadonlySet<string> = new Set(getBuildList('LOCAL_HOSTS'));

const PRIVATE_HOST_SUFFIXES = ['.localhost', '.local', '.localdomain', '.internal', '.lan', '.home.arpa'];
const PRIVATE_HOSTS = ['::1', '::', '0.0.0.0'];

/** Whether the address belongs to the local network that is configured in the build's settings. */
export const isConfiguredLocalHost = (address: string): boolean => LOCAL_HOSTS.has(parseUrl(address)?.host ?? '');

/**
 * Whether a URL leads to this device or into a private network, where links from strangers must not lead. Checks the
 * host as normalised by the URL parser, so that no other notation of an IP address gets through.
 */
export function isPrivateHost(address: string | null | undefined): boolean {
  const url = address ? parseUrl(address) : undefined;
  if (!url || LOCAL_HOSTS.has(url.host)) return false;
  const host = url.hostname
    .toLowerCase()
    .replace(/^\[|\]$/g, '')
    .replace(/\.$/, '');
  // A host without a dot, such as "nas", is only known in the reader's own network.
  if (/^[^.:]+$/.test(host)) return true;
  if (PRIVATE_HOSTS.includes(host) || PRIVATE_HOST_SUFFIXES.some((suffix) => host.endsWith(suffix))) return true;
  const ipv4 = embeddedIpv4(host) ?? parseIpv4(host);
  return ipv4 ? isPrivateIpv4(ipv4) : isPrivateIpv6(host);
}

type Ipv4 = readonly number[];

function parseIpv4(text: string): Ipv4 | undefined {
  return /^\d{1,3}(\.\d{1,3}){3}$/.test(text) ? text.split('.').map(Number) : undefined;
}

/** The IPv4 address in a mapped, compatible or NAT64 IPv6 address, written as two groups or with dots. */
function embeddedIpv4(host: string): Ipv4 | undefined {
  const tail = /^(?:::ffff:|::|64:ff9b::)([^:]+(?::[^:]+)?)$/.exec(host)?.[1] ?? '';
  const groups = /^([0-9a-f]{1,4}):([0-9a-f]{1,4})$/.exec(tail);
  if (!groups) return parseIpv4(tail);
  return groups.slice(1).flatMap((group) => {
    const value = Number.parseInt(group, 16);
    return [value >> 8, value & 255];
  });
}

function isPrivateIpv4([first = 0, second = 0]: Ipv4): boolean {
  return (
    first === 127 ||
    first === 10 ||
    first === 0 ||
    (first === 192 && second === 168) ||
    (first === 172 && second >= 16 && second <= 31) ||
    (first === 169 && second === 254) ||
    (first === 100 && second >= 64 && second <= 127)
  );
}

/** Unique local (fc00::/7) and link-local (fe80::/10) addresses. */
const isPrivateIpv6 = (host: string): boolean => /^(f[cd]|fe[89ab])[0-9a-f]*:/.test(host);
