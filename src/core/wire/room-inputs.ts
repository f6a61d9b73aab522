// Compiles what relay groups and private messages need from the live subscription.
import type { Pubkey } from '../contracts/ids.ts';
import { VELK_CHANNEL_KINDS } from '../nostr/velk-kinds.ts';
import type { WireInput } from './types.ts';
import { collectByRelay } from './wire-spec.ts';

const GROUP_KINDS = [9, 1068, 5, 9005];

export interface WireGroup {
  readonly id: string;
  readonly relay: string;
  /** Whether the relay is a velk server. */
  readonly velk?: boolean;
  /** Only events that mention this user are wanted. */
  readonly onlyNaming?: Pubkey;
}

export function groupWireInputs(groups: readonly WireGroup[]): WireInput[] {
  const idsOf = (chosen: readonly WireGroup[]) =>
    collectByRelay(chosen.map(({ id, relay }) => ({ relays: [relay], values: id ? [id] : [] })));
  const velkRelays = idsOf(groups.filter(({ velk }) => velk));
  const people = [...new Set(groups.map(({ onlyNaming }) => onlyNaming))];
  return people.flatMap((person) =>
    [...idsOf(groups.filter(({ onlyNaming }) => onlyNaming === person))].map(([relay, ids]) => ({
      relay,
      filters: [
        {
          '#h': ids,
          kinds: velkRelays.has(relay) ? VELK_CHANNEL_KINDS : GROUP_KINDS,
          ...(person && { '#p': [person] }),
        },
      ],
    })),
  );
}

/** `peers` are users with whom the account has exchanged messages before. */
export function dmWireInputs(
  pubkey: Pubkey,
  relays: readonly string[],
  peers: readonly string[],
  opensWraps = true,
): WireInput[] {
  const authors = [...new Set(peers)].toSorted();
  const filters = [
    { kinds: [4], authors: [pubkey] },
    ...(authors.length > 0 ? [{ kinds: [4], authors, '#p': [pubkey] }] : []),
    ...(opensWraps ? [{ kinds: [1059], '#p': [pubkey] }] : []),
  ];
  return [...new Set(relays)].map((relay) => ({ relay, filters }));
}
