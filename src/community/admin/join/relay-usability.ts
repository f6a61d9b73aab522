import { parseUrl } from '#src/core/urls/parse-url.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';

const TEXTS = messageDescriptorMap({
  noRelays: { id: 'relayUsability.noRelays', defaultMessage: 'This community lists no relays.' },
  allInsecure: {
    id: 'relayUsability.allInsecure',
    defaultMessage:
      "None of this community's relays are reachable from this app: insecure relays (like {sample}) are blocked on this platform. Ask the community owner to host it on a wss:// relay.",
  },
});
const THIS_MACHINE = /^(?:localhost|127\.0\.0\.1|\[::1\]|.*\.localhost)$/i;

const ownProtocol = (): string => (globalThis as { location?: Location }).location?.protocol ?? '';

/** Explains why this page can't connect to any of a community's relays; `null` if it can. */
export function relayUsabilityProblem(relays: readonly string[], pageProtocol = ownProtocol()): string | null {
  const [sample] = relays;
  if (sample === undefined) return translate(TEXTS.noRelays);
  return relays.some((url) => isRelayUsable(url, pageProtocol)) ? null : translate(TEXTS.allInsecure, { sample });
}

/** On secure pages, browsers only allow insecure WebSockets to the local machine. */
export function isRelayUsable(url: string, pageProtocol = ownProtocol()): boolean {
  if (/^wss:\/\//i.test(url)) return true;
  const { hostname } = (/^ws:\/\//i.test(url) && parseUrl(url)) || {};
  if (hostname === undefined) return false;
  return pageProtocol === '' || pageProtocol === 'http:' || THIS_MACHINE.test(hostname);
}

export function preferSecureRelays(relays: readonly string[]): readonly string[] {
  const secure = relays.filter((url) => /^wss:\/\//i.test(url));
  return secure.length > 0 ? secure : relays;
}
