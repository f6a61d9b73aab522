import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import type { Community, ControlState, PlainRumor } from '#src/community/protocol/types.ts';
import { MAX_AHEAD_MS, moderationRumors } from '#src/community/protocol/guestbook/admitted-rumors.ts';
import { foldNicknames } from '#src/community/protocol/guestbook/fold-nicknames.ts';
import { foldTimeouts, isTimeoutActive } from '#src/community/protocol/guestbook/fold-timeouts.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { guestbookRights } from './guestbook-context.ts';

/** The parts of the guestbook needed for channel rules and names, in a form that can be sent to a worker. */
export interface GuestbookExtras {
  /** Active time-outs. */
  readonly timeouts: readonly { readonly pk: Pubkey; readonly fromSecs: number; readonly until: number }[];
  readonly nicknames: Readonly<Record<Pubkey, string>>;
}

/** Access to the stored guestbook. */
export interface StoredGuestbook {
  /** Changes whenever the store does. */
  readonly revision: number;
  /** Loads all rumors, each with the address from which it was read. */
  readonly loadRumors: () => Promise<readonly PlainRumor[]>;
}

interface KnownExtras {
  readonly extras: GuestbookExtras;
  readonly revision: number;
  readonly roots: string;
  readonly state: ControlState;
  readonly validUntilMs: number;
}

const known = new Map<CommunityId, KnownExtras>();

/** Cached until any of the inputs change. Empty if the guestbook can't be read. */
export async function loadGuestbookExtras(
  community: Community,
  state: ControlState,
  { revision, loadRumors }: StoredGuestbook,
  nowMs: number,
): Promise<GuestbookExtras> {
  const { heldRoots, idHex, rootEpoch } = community;
  const roots = `${rootEpoch}:${heldRoots.map(({ epoch }) => epoch).join()}`;
  const kept = known.get(idHex);
  if (kept?.revision === revision && kept.roots === roots && kept.state === state && nowMs < kept.validUntilMs) {
    return kept.extras;
  }
  try {
    const folded = foldGuestbookExtras(await loadRumors(), community, state, nowMs);
    registerExitReset('guestbook-extras', clearGuestbookExtras);
    known.set(idHex, { ...folded, revision, roots, state });
    return folded.extras;
  } catch {
    // Without them, channels are shown unmoderated. The next call tries again.
    return { timeouts: [], nicknames: {} };
  }
}

export const clearGuestbookExtras = (): void => known.clear();

function foldGuestbookExtras(
  rumors: readonly PlainRumor[],
  community: Community,
  state: ControlState,
  nowMs: number,
): Pick<KnownExtras, 'extras' | 'validUntilMs'> {
  const context = { ...guestbookRights(state, community.id), nowMs, banned: state.banned, ownerHex: state.ownerHex };
  const others = moderationRumors(rumors);
  const timeouts = foldTimeouts(others, context);
  const running = [...timeouts].filter(([, timeout]) => isTimeoutActive(timeout, nowMs)).toSorted(byMember);
  const livePk = currentGuestbookStreamKey(community).pk;
  const nicknames = foldNicknames(
    others.filter(({ streamPk }) => streamPk === livePk),
    { ...context, timeouts },
  );
  const changesMs = [
    ...running.map(([, { until }]) => until * 1000),
    ...rumors.filter(({ ms }) => ms > nowMs + MAX_AHEAD_MS).map(({ ms }) => ms - MAX_AHEAD_MS),
  ];
  return {
    extras: {
      timeouts: running.map(([pk, { fromSecs, until }]) => ({ pk, fromSecs, until })),
      nicknames: Object.fromEntries([...nicknames].toSorted(byMember).map(([member, { nick }]) => [member, nick])),
    },
    validUntilMs: changesMs.reduce((first, ms) => Math.min(first, ms), Number.POSITIVE_INFINITY),
  };
}

const byMember = ([a]: readonly [Pubkey, unknown], [b]: readonly [Pubkey, unknown]): number => (a < b ? -1 : 1);
