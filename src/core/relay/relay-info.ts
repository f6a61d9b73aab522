// Relays' descriptions of themselves (NIP-11), kept on the device so that their names are available immediately.
import { steadyMs } from '../clock.ts';
import { RELAY_INFO_PREFIX } from '../names/kv-prefixes.ts';
import {
  dropped,
  flag,
  number,
  object,
  openObject,
  text,
  valueOf,
  WRONG,
  type Shape,
  type ShapeValue,
} from '../shapes.ts';
import { KvPrefixMap } from '../store/kv-prefix-map.ts';
import { parseUrl } from '../urls/parse-url.ts';
import { isForbiddenRelay } from './strange-relays.ts';

const TIMEOUT_MS = 8_000;

/** Drops invalid items. */
const someOf =
  <Value>(item: Shape<Value>): Shape<Value[] | undefined> =>
  (input) =>
    Array.isArray(input) ? input.map(item).filter((value): value is Value => value !== WRONG) : undefined;

const FEE = openObject({ amount: number, unit: text });

const RELAY_INFO = object({
  name: dropped(text),
  description: dropped(text),
  icon: dropped(text),
  banner: dropped(text),
  pubkey: dropped(text),
  self: dropped(text),
  contact: dropped(text),
  software: dropped(text),
  version: dropped(text),
  pairing_relay_url: dropped(text),
  supported_nips: someOf(number),
  supported_extensions: someOf(text),
  auth_required: dropped(flag),
  payment_required: dropped(flag),
  limitation: dropped(
    object({
      auth_required: dropped(flag),
      max_content_length: dropped(number),
      max_message_length: dropped(number),
      payment_required: dropped(flag),
      restricted_writes: dropped(flag),
    }),
  ),
  fees: dropped(object({ admission: someOf(FEE), subscription: someOf(FEE) })),
});

/** Every field can be missing; fields with a wrong type are dropped. */
export type RelayInfo = Partial<ShapeValue<typeof RELAY_INFO>>;

export const relayInfos = new KvPrefixMap<RelayInfo>({ prefix: RELAY_INFO_PREFIX });
const latencies = new Map<string, number>();

export const parseRelayInfo = (document: unknown): RelayInfo => valueOf(RELAY_INFO, document) ?? {};

/** The URL of the relay's document; undefined when the address isn't that of a relay. */
export function relayInfoHttpUrl(relayUrl: string): string | undefined {
  const url = parseUrl(relayUrl.trim().replace(/^ws(?=s?:)/i, 'http'));
  return url?.protocol === 'https:' || url?.protocol === 'http:' ? url.href : undefined;
}

export async function fetchRelayInfo(relayUrl: string, signal?: AbortSignal): Promise<RelayInfo> {
  const url = relayInfoHttpUrl(relayUrl);
  if (!url) throw new Error('Invalid relay URL');
  if (isForbiddenRelay(relayUrl)) throw new Error('Refusing to open a private address');
  const timeout = AbortSignal.timeout(TIMEOUT_MS);
  const startedMs = steadyMs();
  const response = await fetch(url, {
    headers: { Accept: 'application/nostr+json' },
    signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
  });
  latencies.set(relayUrl, steadyMs() - startedMs);
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  const document: unknown = await response.json().catch(() => undefined);
  if (typeof document !== 'object' || document === null || Array.isArray(document)) {
    throw new Error('Invalid NIP-11 response');
  }
  const info = parseRelayInfo(document);
  if (JSON.stringify(relayInfos.get(relayUrl)) !== JSON.stringify(info)) relayInfos.set(relayUrl, info);
  return info;
}

/** How long the relay took to answer last time. */
export const relayLatencyMs = (relayUrl: string): number | undefined => latencies.get(relayUrl);

/** Workspace servers are relays with additional channels, files and workflows. */
export const isVelkRelayInfo = ({ software = '', ...info }: RelayInfo = {}): boolean =>
  /block\/velk/i.test(software) ||
  Boolean(info.supported_extensions?.length) ||
  (/newlay/i.test(software) && Boolean(info.pairing_relay_url));
