// The setting that determines whose recommendations Discover shows in addition to those of the user's contacts: a
// string of list and profile references.
import { isPrivateHost } from '#src/core/urls/private-host.ts';
import { getBuildConfig } from '#src/core/config/build-config.ts';
import { DIRECTORY_CURATORS } from '#src/core/config/deployment.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { parseNostrId } from '#src/core/nostr/nostr-id.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';

const TEXTS = messageDescriptorMap({
  empty: { id: 'discoverSource.empty', defaultMessage: 'Enter an naddr, npub, or hex pubkey.' },
  invalid: { id: 'discoverSource.invalid', defaultMessage: 'Not a valid naddr, npub, or hex pubkey.' },
  notList: { id: 'discoverSource.notList', defaultMessage: "That naddr doesn't point to an addressable list." },
  unsupported: {
    id: 'discoverSource.unsupported',
    defaultMessage: 'Use an naddr (a list), an npub, or a hex pubkey.',
  },
  noneAlone: { id: 'discoverSource.noneAlone', defaultMessage: "“none” can't be combined with lists." },
});

export type CurationSource =
  /** All users in the list. */
  | {
      readonly type: 'list';
      readonly kind: number;
      readonly pubkey: string;
      readonly identifier: string;
      readonly relays: readonly string[];
    }
  /** The user and everyone they follow. */
  | { readonly type: 'follows'; readonly pubkey: string; readonly relays: readonly string[] }
  | { readonly type: 'none' };

type Failure = { readonly ok: false; readonly error: string };
export type ParsedCuration = { readonly ok: true; readonly curation: CurationSource } | Failure;
export type ParsedCurationList =
  | { readonly ok: true; readonly sources: readonly CurationSource[]; readonly none: boolean }
  | Failure;

/** Stands for the built-in curators. */
export const DEFAULT_CURATION_KEYWORD = 'sarvik-developers';
export const DEFAULT_CURATOR_PUBKEYS: readonly string[] = DIRECTORY_CURATORS;
/** Applies to accounts that haven't changed the setting. */
export const DEFAULT_DISCOVER_CURATION =
  (getBuildConfig('DISCOVER_CURATION') ?? DEFAULT_CURATION_KEYWORD).trim() || 'none';

export const splitCurationInput = (text: string): string[] => text.split(/[\s,]+/).filter(Boolean);

export const formatCurationSources = (tokens: readonly string[]): string => tokens.join(', ') || 'none';

export const isDefaultCurationKeyword = (token: string): boolean => token.toLowerCase() === DEFAULT_CURATION_KEYWORD;

/** Equal for equivalent sources. */
export function curationKey(source: CurationSource): string {
  if (source.type === 'none') return 'none';
  return source.type === 'list' ? `${source.kind}:${source.pubkey}:${source.identifier}` : `3:${source.pubkey}`;
}

const fail = (reason: keyof typeof TEXTS): Failure => ({ ok: false, error: translate(TEXTS[reason]) });

const bareToken = (token: string): string => token.trim().replace(/^nostr:/i, '');
const meansNone = (token: string): boolean => bareToken(token).toLowerCase() === 'none';

export function parseCurationSource(token: string): ParsedCuration {
  const text = bareToken(token);
  if (!text) return fail('empty');
  if (meansNone(text)) return { ok: true, curation: { type: 'none' } };
  const hex = text.toLowerCase();
  if (isHex64(hex)) return { ok: true, curation: { type: 'follows', pubkey: hex, relays: [] } };
  const id = parseNostrId(text);
  if (!id) return fail('invalid');
  if (id.kind === 'event') return fail('unsupported');
  const relays = normalizeRelayList(id.relays ?? []).filter((url) => url.startsWith('wss://') && !isPrivateHost(url));
  if (id.kind === 'profile') return { ok: true, curation: { type: 'follows', pubkey: id.pubkey, relays } };
  const isList = id.addr.kind >= 30_000 && id.addr.kind < 40_000;
  return isList ? { ok: true, curation: { type: 'list', ...id.addr, relays } } : fail('notList');
}

export function parseCurationList(text: string): ParsedCurationList {
  const tokens = splitCurationInput(text);
  if (tokens.length === 0) return fail('empty');
  if (tokens.some(meansNone)) return tokens.length === 1 ? { ok: true, sources: [], none: true } : fail('noneAlone');
  const sources = new Map<string, CurationSource>();
  for (const token of tokens) {
    if (isDefaultCurationKeyword(token)) {
      for (const pubkey of DEFAULT_CURATOR_PUBKEYS) {
        sources.set(`3:${pubkey}`, { type: 'follows', pubkey, relays: [] });
      }
      continue;
    }
    const parsed = parseCurationSource(token);
    if (!parsed.ok) return parsed;
    sources.set(curationKey(parsed.curation), parsed.curation);
  }
  return { ok: true, sources: [...sources.values()], none: false };
}

export interface Curation {
  readonly sources: readonly CurationSource[];
  /** Whether Discover shows listings by everyone. */
  readonly everyone: boolean;
}

/** An invalid setting selects no one. The default never selects everyone. */
export function resolveCuration(
  setting: string,
  isEveryoneAllowed: boolean,
  fallback = DEFAULT_DISCOVER_CURATION,
): Curation {
  const isOwn = setting.trim() !== '';
  const parsed = parseCurationList(isOwn ? setting : fallback);
  if (!parsed.ok) return { sources: [], everyone: false };
  return { sources: parsed.sources, everyone: isOwn && parsed.none && isEveryoneAllowed };
}
