import type { Pubkey } from '#src/core/contracts/ids.ts';
import { toHexPubkey } from '#src/core/nostr/nip19.ts';
import { buildRoutePath, parseRoutePath } from '#src/shell/routes/route-path.ts';
import type { ShareTarget } from '#src/media/device/recent-share-targets.ts';
import type { Dm17ConversationRow } from '#src/dm/types.ts';

/** A possible shortcut to a conversation. */
export type ShortcutCandidate = {
  /** Its path. */
  readonly id: string;
  /** When the account last wrote there, in unix seconds; 0 for never. */
  readonly sentAt: number;
} & (
  | { readonly peer: Pubkey }
  | { readonly peer?: undefined; readonly label: string; readonly iconUrl?: string | undefined }
);

type TalkedWith = Pick<Dm17ConversationRow, 'peers' | 'mineAt'>;

/** The most recent conversations, without groups of people and those without a name to show. */
export function planLauncherShortcuts(
  conversations: readonly TalkedWith[],
  targets: readonly ShareTarget[],
  max: number,
): readonly ShortcutCandidate[] {
  const sentAtByRoute = new Map(targets.map(({ entry, route }) => [route, entry.sentAt]));
  const people = conversations.flatMap(({ mineAt = 0, peers: [peer, ...others] }): ShortcutCandidate[] => {
    if (!peer || others.length > 0) return [];
    const id = buildRoutePath({ kind: 'dm', peer });
    return [{ id, peer, sentAt: Math.max(mineAt, sentAtByRoute.get(id) ?? 0) }];
  });
  const known = new Set(people.map(({ id }) => id));
  const others = targets.filter(({ route }) => !known.has(route)).flatMap((target) => candidateOf(target) ?? []);
  return [...people, ...others].toSorted((one, other) => other.sentAt - one.sentAt).slice(0, max);
}

function candidateOf({ entry, route }: ShareTarget): ShortcutCandidate | undefined {
  const { iconUrl, label, sentAt } = entry;
  const parsed = parseRoutePath(route);
  if (parsed?.kind === 'dm') {
    const peer = toHexPubkey(parsed.peer ?? '');
    return peer && { id: route, peer, sentAt };
  }
  return label ? { id: route, label, iconUrl, sentAt } : undefined;
}
