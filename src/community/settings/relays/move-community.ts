import { nowSeconds } from '#src/core/clock.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { GIFT_WRAP_JITTER_SECS } from '#src/core/nostr/kinds.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { newestControlState } from '#src/community/admin/community-access.ts';
import { updateCommunityMetadata } from '#src/community/admin/metadata/update-community-metadata.ts';
import type { OpenCommunityAccess } from '#src/community/admin/use-community-change.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { forgetControlFloors } from '#src/community/sync/control/planes/plane-floors.ts';
import { communityFromEntry, joinMaterialFromCommunity } from '#src/community/sync/list/join-material.ts';
import { getListData } from '#src/community/sync/list/list-access.ts';
import {
  mirrorCommunityToRelays,
  type MirrorOptions,
  type MirrorProgress,
  type MirrorResult,
} from './mirror-community.ts';

const TEXTS = messageDescriptorMap({
  unread: {
    id: 'communitySettingsView.relays.unread',
    defaultMessage:
      "None of this community's relays could be read to the end, so it stays where it is and nothing is lost. Check your connection and try again.",
  },
  incomplete: {
    id: 'communitySettingsView.relays.incomplete',
    defaultMessage:
      'No relay of the new list holds the whole history, so the community stays where it is and nothing is lost. {refusals}',
  },
  staffOnly: {
    id: 'communitySettingsView.relays.staffOnly',
    defaultMessage:
      "Only staff can see this community's channels and roles on {relays}, so members couldn't open it there. It stays where it is. Add a relay that lets every member read.",
  },
  fewRefused: {
    id: 'communitySettingsView.relays.fewRefused',
    defaultMessage:
      'The new relays refuse {count, plural, one {# entry} other {# entries}}, such as who has joined. Messages, channels and keys are all there.',
  },
  refused: {
    id: 'communitySettingsView.relays.refused',
    defaultMessage: '{relay} refused {rejected} of {found} events',
  },
});

/** Clocks differ, some events are sent late, and gift wraps for staff are backdated. */
const OVERLAP_SECS = GIFT_WRAP_JITTER_SECS + 3_600;

let leaving = new AbortController();

/** The new relays only lack entries that the community can do without. */
export class FewRefusedError extends Error {
  override readonly name = 'FewRefusedError';
}

interface Move {
  readonly relays: readonly RelayUrl[];
  /** Leaves out the entries that a `FewRefusedError` was about. */
  readonly isWithoutFew?: boolean;
  readonly onProgress?: (progress: MirrorProgress) => void;
}

/**
 * Moves a community to other relays as soon as one of them has everything. If the relays stay the same, sends each of
 * them what it lacks. Resolves to a text about what they refused. Rejects with a text for the user; the community then
 * keeps its relays.
 */
export async function moveCommunity(
  access: OpenCommunityAccess,
  { isWithoutFew = false, onProgress, relays }: Move,
): Promise<string> {
  registerExitReset('moving a community', () => {
    leaving.abort(new DOMException('Mirror cancelled.', 'AbortError'));
    leaving = new AbortController();
  });
  const { signal } = leaving;
  const dead = new Set<RelayUrl>();
  const copy = async (community: Community, options: Omit<MirrorOptions, 'signal'>) => {
    const state = await newestControlState(community);
    // Waits for an unreachable relay only once.
    const present = { ...community, relays: community.relays.filter((url) => !dead.has(url)) };
    const copied = await mirrorCommunityToRelays(access.pool, present, state, relays, { ...options, signal });
    for (const url of present.relays) if (!copied.readToEnd.includes(url)) dead.add(url);
    return copied;
  };
  const now = communityNow(access);
  if (relays.length === now.relays.length && relays.every((url) => now.relays.includes(url))) {
    const isKnown = (known: readonly string[]) => known.join() === relays.join();
    await updateCommunityMetadata(access, (metadata) => (isKnown(metadata.relays) ? undefined : { relays }));
    const filled = await copy(now, { onProgress, isRefill: true });
    if (filled.readToEnd.length === 0) throw new Error(translate(TEXTS.unread));
    await forgetControlFloors(now);
    return refusalsOf(filled);
  }
  const { community, refusals } = await copyEverything(access, isWithoutFew, (present, sinceSecs) =>
    copy(present, { onProgress, sinceSecs }),
  );
  signal.throwIfAborted();
  onProgress?.({ phase: 'edition', relay: '', done: 0, total: 0 });
  const publishedSecs = nowSeconds();
  await updateCommunityMetadata({ ...access, community }, { relays });
  // Copies the new list itself and the latest events. Later ones are copied by their authors' devices.
  await copy(community, { onProgress, sinceSecs: publishedSecs - OVERLAP_SECS }).catch(() => {});
  return refusals;
}

/**
 * Copying a long history takes hours, in which members write more. If others change keys or relays in the meantime, it
 * starts again. Resolves to the community as it is afterwards.
 */
async function copyEverything(
  access: OpenCommunityAccess,
  isWithoutFew: boolean,
  copy: (community: Community, sinceSecs?: number) => Promise<MirrorResult>,
): Promise<{ readonly community: Community; readonly refusals: string }> {
  for (;;) {
    const community = communityNow(access);
    const begunSecs = nowSeconds();
    const all = await copy(community);
    requireWhole(all, all.complete, isWithoutFew);
    if (hasChanged(community, access)) continue;
    const latest = await copy(community, begunSecs - OVERLAP_SECS);
    requireWhole(
      latest,
      latest.complete.filter((url) => all.complete.includes(url)),
      isWithoutFew,
    );
    if (!hasChanged(community, access)) return { community, refusals: refusalsOf(all) };
  }
}

function requireWhole(copied: MirrorResult, complete: readonly RelayUrl[], isWithoutFew: boolean): void {
  if (copied.readToEnd.length === 0) throw new Error(translate(TEXTS.unread));
  if (complete.length === 0 && copied.staffOnly.length > 0) {
    throw new Error(translate(TEXTS.staffOnly, { relays: copied.staffOnly.map(withoutScheme).join(', ') }));
  }
  if (complete.length === 0) throw new Error(translate(TEXTS.incomplete, { refusals: refusalsOf(copied) }));
  const count = Math.min(...complete.map((url) => copied.spared.get(url) ?? 0));
  if (count > 0 && !isWithoutFew) throw new FewRefusedError(translate(TEXTS.fewRefused, { count }));
}

/** The community with the account's current keys and relays. */
function communityNow(access: OpenCommunityAccess): Community {
  const { community } = access;
  const entry = getListData(access)?.list.entries.find(({ community_id }) => community_id === community.idHex);
  return (entry && communityFromEntry(entry)) ?? community;
}

const hasChanged = (community: Community, access: OpenCommunityAccess): boolean =>
  keysAndRelays(communityNow(access)) !== keysAndRelays(community);

const keysAndRelays = (community: Community): string =>
  JSON.stringify(joinMaterialFromCommunity(community, { relays: community.relays }));

const refusalsOf = ({ found, perRelay }: MirrorResult): string =>
  [...perRelay]
    .filter(([, { rejected }]) => rejected > 0)
    .map(([url, { rejected }]) => translate(TEXTS.refused, { relay: withoutScheme(url), rejected, found }))
    .join('; ');

export const withoutScheme = (url: string): string => url.replace(/^wss?:\/\//, '');
