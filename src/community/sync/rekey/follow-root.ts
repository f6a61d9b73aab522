// Looks whether somebody has founded the community anew, and moves along.
import { bytesToHex } from '@noble/hashes/utils.js';
import { nowSeconds } from '#src/core/clock.ts';
import { rootRekeyScope } from '#src/core/names/kv-prefixes.ts';
import { ROOT_SCOPE_HEX } from '#src/community/protocol/blobs/key-blobs.ts';
import { deriveBaseRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { Community, ControlState, Epoch, HeldRoot } from '#src/community/protocol/types.ts';
import { joinMaterialFromCommunity, LOST_ROOT_SECS } from '../list/join-material.ts';
import type { CommunityListEntry } from '../list/types.ts';
import { adoptSameEpochRoot, findNextRoot } from './adopt-root.ts';
import { communityNow, saveNewRoot } from './community-now.ts';
import { rootSettled, withRoot } from './key-locks.ts';
import { keyReaderOf } from './key-reader.ts';
import { readRekeyScopes, storedRekeyChunks } from './read-rekey-scopes.ts';
import { refreshState } from './refresh-state.ts';
import type { KeyAccess } from './types.ts';

/** For so long after a change of the root a rival of the new one may still turn up. */
const RIVAL_SECS = 86_400;

/**
 * `moved`: to another root. `cut`: the others have left this account behind on purpose. `stranded`: they had moved on when
 * it came in.
 */
export type RootStanding = 'current' | 'moved' | 'cut' | 'stranded';

/** What a look has found, and what follows from it for the account's list. */
interface Finding {
  readonly standing: RootStanding;
  readonly adopt?: () => Promise<unknown>;
}

/** One look. The account's list has whatever comes of it. While this device founds a root itself, it waits for that. */
export async function followRoot(
  access: KeyAccess,
  community: Community,
  state: ControlState,
  entry: CommunityListEntry,
  signal?: AbortSignal,
): Promise<RootStanding> {
  const { idHex, rootEpoch } = community;
  await rootSettled(community);
  if ((communityNow(access, idHex)?.rootEpoch ?? rootEpoch) !== rootEpoch) return 'moved';
  // Relays can take their time, and nobody who founds a root should have to wait for a look.
  const { adopt, standing } = await look(access, community, state, entry, signal);
  if (!adopt) return standing;
  return withRoot(access, community, async (now) => {
    signal?.throwIfAborted();
    if (now.rootEpoch !== rootEpoch) return 'moved';
    await adopt();
    return standing;
  });
}

async function look(
  access: KeyAccess,
  community: Community,
  state: ControlState,
  entry: CommunityListEntry,
  signal: AbortSignal | undefined,
): Promise<Finding> {
  const { pool, user } = access;
  const reader = keyReaderOf(user);
  if (!reader) return { standing: 'current' };
  const { id, idHex, root, rootEpoch } = community;
  const prior = rivalledRoot(community);
  const scopeOf = (key: Uint8Array, epoch: Epoch) => ({
    cursorAt: (relay: string) => rootRekeyScope(idHex, epoch, relay),
    keys: [deriveBaseRekeyPseudonymKey(key, id, epoch)],
  });
  const scopes = [scopeOf(root, rootEpoch + 1n), ...(prior ? [scopeOf(prior.key, rootEpoch)] : [])];
  const { rows } = await readRekeyScopes(pool, community, scopes, signal);
  signal?.throwIfAborted();

  const chunksOf = (newEpoch: Epoch) => storedRekeyChunks(community, [{ scopeIdHex: ROOT_SCOPE_HEX, newEpoch }], rows);
  const rivals = prior ? await chunksOf(rootEpoch) : [];
  const findPreferred = async (rights: ControlState) =>
    prior && adoptSameEpochRoot(rivals, community, prior, rights, reader);
  const announced = await chunksOf(rootEpoch + 1n);
  if (announced.length === 0 && !(await findPreferred(state))) return { standing: 'current' };

  const newest = await refreshState(pool, community, state);
  signal?.throwIfAborted();
  const preferred = await findPreferred(newest);
  if (preferred) return { standing: 'moved', adopt: () => replaceLostRoot(access, community, preferred, entry) };

  const next = await findNextRoot(announced, community, newest, reader, entry.added_at);
  signal?.throwIfAborted();
  if (next.kind === 'found') {
    const { severed } = next;
    return { standing: 'moved', adopt: () => moveToRoot(access, next.community, severed) };
  }
  const excludedAt = Number(rootEpoch) + 1;
  if (next.kind === 'cut' && (entry.excluded_at_epoch ?? 0) < excludedAt) {
    const exclude = () => access.changeList({ type: 'exclude', communityId: idHex, epoch: excludedAt });
    return { standing: 'cut', adopt: exclude };
  }
  return { standing: next.kind === 'nothing' ? 'current' : next.kind };
}

async function moveToRoot(access: KeyAccess, next: Community, isSevered: boolean): Promise<void> {
  await saveNewRoot(access, next);
  // Whoever has founded the root is told about the links when that is finished.
  if (next.refounder === access.user.pubkey) return;
  await access.renewInviteLinks(next, isSevered ? next.rootEpoch : undefined).catch(() => {}); // The next visit tries again.
}

/** The root before the present one, while others may still have gone another way from there. */
function rivalledRoot({ heldRoots, rootEpoch }: Community): HeldRoot | undefined {
  const prior = heldRoots.find(({ epoch }) => epoch === rootEpoch - 1n);
  const isRecent = prior?.retiredAt !== undefined && nowSeconds() < prior.retiredAt + RIVAL_SECS;
  return isRecent ? prior : undefined;
}

/** What was written under the root that lost is not read, by anybody: only some have had it. */
async function replaceLostRoot(
  { changeList, entryNow, moveApplyForm }: KeyAccess,
  { controlPk, refounder, root, rootEpoch }: Community,
  preferred: Community,
  entry: CommunityListEntry,
): Promise<void> {
  const material = joinMaterialFromCommunity(preferred, { prior: (entryNow(preferred.idHex) ?? entry).current });
  const lost = {
    epoch: Number(rootEpoch),
    key: bytesToHex(root),
    retired_at: LOST_ROOT_SECS,
    ...(refounder && { refounder }),
    ...(controlPk && { control_pk: controlPk }),
  };
  await changeList({
    type: 'refresh-current',
    current: { ...material, held_roots: [...(material.held_roots ?? []), lost] },
  });
  const present = communityNow({ entryNow }, preferred.idHex);
  if (present) void moveApplyForm(present).catch(() => {}); // Who applies meanwhile is read here all the same.
}
