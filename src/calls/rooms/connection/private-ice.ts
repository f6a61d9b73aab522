// Public media servers are reached at public addresses. Trying private ones as well makes browsers ask for access to
// the local network, and reveals the call there.
import type { Release } from '#src/core/contracts/release.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { isPrivateHost } from '#src/core/urls/private-host.ts';

/** Accepts a host name or an IP address, as in ICE candidates. */
export function isPrivateIceHost(host: string): boolean {
  const [bare = ''] = host
    .trim()
    .replace(/^\[|\]$/g, '')
    .split('%');
  return isPrivateHost(`http://${bare.includes(':') ? `[${bare}]` : bare}`);
}

export function isPublicServerUrl(address: string): boolean {
  const url = parseUrl(address);
  return url !== undefined && !isPrivateIceHost(url.hostname);
}

function isPrivateCandidate(text: string): boolean {
  const fields = text.trim().replace(/^a=/, '').split(/\s+/);
  return fields[0]?.startsWith('candidate:') === true && isPrivateIceHost(fields[4] ?? '');
}

/** Removes private candidates from a session description. */
export const stripPrivateCandidates = (sdp: string): string =>
  sdp
    .split(/(?<=\n)/)
    .filter((line) => !line.startsWith('a=candidate:') || !isPrivateCandidate(line))
    .join('');

export const filterIceServers = (servers: readonly RTCIceServer[]): RTCIceServer[] =>
  servers.flatMap((server) => {
    const urls = [server.urls].flat().filter((url) => !isPrivateIceHost(hostOfIceUrl(url)));
    return urls.length > 0 ? { ...server, urls } : [];
  });

const hostOfIceUrl = (url: string): string => /^(?:stun|turn)s?:(\[[^\]]*\]|[^:?/]*)/i.exec(url)?.[1] ?? '';

let active = 0;
let isPatched = false;

/** Keeps connections from using private addresses until released, unless the server itself has one. */
export function filterPrivateIceCandidates(serverUrl: string): Release {
  if (!isPublicServerUrl(serverUrl)) return () => {};
  patchPeerConnection();
  active++;
  let isReleased = false;
  return () => {
    if (!isReleased) active--;
    isReleased = true;
  };
}

function patchPeerConnection(): void {
  if (isPatched || typeof RTCPeerConnection === 'undefined') return;
  isPatched = true;
  const filterConfig = (config?: RTCConfiguration) =>
    active > 0 && config?.iceServers ? { ...config, iceServers: filterIceServers(config.iceServers) } : config;

  globalThis.RTCPeerConnection = class extends RTCPeerConnection {
    constructor(config?: RTCConfiguration) {
      super(filterConfig(config));
    }

    override setConfiguration(config?: RTCConfiguration): void {
      super.setConfiguration(filterConfig(config));
    }

    override async addIceCandidate(candidate?: RTCIceCandidateInit | null): Promise<void> {
      if (active > 0 && isPrivateCandidate(candidate?.candidate ?? '')) return;
      await super.addIceCandidate(candidate);
    }

    override async setRemoteDescription(description: RTCSessionDescriptionInit): Promise<void> {
      const { sdp = '', type } = description;
      await super.setRemoteDescription(active > 0 ? { type, sdp: stripPrivateCandidates(sdp) } : description);
    }
  };
}
