// The filters that the push service watches for an account. All lists are sorted and distinct, so that equal settings
// give equal JSON, which needs no new registration.
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import type { NotifLevel, PushPrefs } from '#src/core/config/app-config.ts';
import { isHex64, type Pubkey, type RelayUrl } from '#src/core/contracts/ids.ts';
import { CHAT_MESSAGE_KIND, COMMENT_KIND, REACTION_KIND } from '#src/core/nostr/kinds.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import { LEGACY_MESSAGE_KIND } from '#src/dm/legacy/legacy-messages.ts';
import { GIFT_WRAP_KIND } from '#src/core/nostr/kinds.ts';
import type { LeveledGroup, PushWatch } from './types.ts';

const HASH_CHARS = 12;

export interface PushWatchInput {
  readonly pubkey: Pubkey;
  readonly prefs: Pick<PushPrefs, 'directMessages' | 'reactions' | 'replies'>;
  readonly nip29Groups: readonly LeveledGroup[];
  /** Empty if the user has turned private messages off. */
  readonly dmRelays: readonly RelayUrl[];
  /** Public keys of the user's conversation partners. */
  readonly dmFollows: readonly string[];
  /** By conversation key. */
  readonly dmLevels: Readonly<Record<string, NotifLevel>>;
  readonly tavrine: readonly {
    readonly relays: readonly RelayUrl[];
    readonly streams: readonly { readonly pk: string }[];
    readonly muted: boolean;
  }[];
}

export const buildPushWatches = (input: PushWatchInput): PushWatch[] => [
  ...groupWatches(input),
  ...dmWatches(input),
  ...communityWatches(input),
];

function groupWatches({ nip29Groups, prefs, pubkey }: PushWatchInput): PushWatch[] {
  const relays = distinct(nip29Groups.map(({ relay }) => relay)).toSorted((a, b) => a.localeCompare(b));
  const directedKinds = [...(prefs.replies ? [COMMENT_KIND] : []), ...(prefs.reactions ? [REACTION_KIND] : [])];
  return relays.flatMap((relay) => {
    const idsAt = (level: LeveledGroup['level']) =>
      sortedSet(
        nip29Groups.filter((group) => group.relay === relay && group.level === level).map(({ groupId }) => groupId),
      );
    const all = idsAt('all');
    const mentions = idsAt('mentions').filter((id) => !all.includes(id));
    const ids = sortedSet([...all, ...mentions, ...idsAt('answers')]);
    const watch = (name: string, groups: readonly string[], filter: PushWatch['filter']): PushWatch[] =>
      groups.length > 0 ? [{ id: `${name}-${pushWatchIdHash([relay])}`, relays: [relay], filter }] : [];
    return [
      ...watch('sarvik-groups', all, { kinds: [CHAT_MESSAGE_KIND], '#h': all }),
      ...watch('sarvik-groups-mention', mentions, { kinds: [CHAT_MESSAGE_KIND], '#h': mentions, '#p': [pubkey] }),
      ...watch('sarvik-groups-directed', directedKinds.length > 0 ? ids : [], {
        kinds: directedKinds,
        '#h': ids,
        '#p': [pubkey],
      }),
    ];
  });
}

function dmWatches({ dmFollows, dmLevels, dmRelays, prefs, pubkey }: PushWatchInput): PushWatch[] {
  const relays = sortedSet(dmRelays);
  if (relays.length === 0) return [];
  const levels = Object.entries(dmLevels);
  const isAnyWanted = prefs.directMessages || levels.some(([, level]) => level !== 'nothing');
  const peers = new Set(prefs.directMessages ? dmFollows : []);
  for (const [peer, level] of levels) {
    // Skips group conversations: legacy messages have a single recipient.
    if (!isHex64(peer)) continue;
    if (level === 'nothing') peers.delete(peer);
    else peers.add(peer);
  }
  const authors = [...peers].toSorted();
  return [
    ...(isAnyWanted ? [{ id: 'sarvik-dm17', relays, filter: { kinds: [GIFT_WRAP_KIND], '#p': [pubkey] } }] : []),
    ...(authors.length > 0
      ? [{ id: 'sarvik-dm', relays, filter: { kinds: [LEGACY_MESSAGE_KIND], '#p': [pubkey], authors } }]
      : []),
  ];
}

/** One watch for each set of relays, shared by all communities on it. */
function communityWatches({ tavrine }: PushWatchInput): PushWatch[] {
  const addresses = new Map<string, { readonly relays: readonly RelayUrl[]; readonly authors: Set<string> }>();
  for (const { muted, relays, streams } of tavrine) {
    if (muted || relays.length === 0) continue;
    const sorted = sortedSet(relays);
    const ofRelays = addresses.get(sorted.join()) ?? { relays: sorted, authors: new Set<string>() };
    for (const { pk } of streams) ofRelays.authors.add(pk);
    if (ofRelays.authors.size > 0) addresses.set(sorted.join(), ofRelays);
  }
  return Array.from(addresses.values(), ({ authors, relays }) => ({
    id: `sarvik-t2-${pushWatchIdHash(relays)}`,
    relays,
    filter: { kinds: [STREAM_WRAP_KIND], authors: [...authors].toSorted() },
  })).toSorted((a, b) => (a.id < b.id ? -1 : 1));
}

const pushWatchIdHash = (relays: readonly RelayUrl[]): string =>
  bytesToHex(sha256(utf8ToBytes(relays.toSorted().join()))).slice(0, HASH_CHARS);

const distinct = <Text extends string>(texts: readonly Text[]): Text[] => [...new Set(texts)];
const sortedSet = <Text extends string>(texts: readonly Text[]): Text[] => distinct(texts).toSorted();
