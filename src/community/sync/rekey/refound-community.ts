// Removes members permanently by founding a new root without them. Can be interrupted at any time, and continues where
// it stopped.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { ROOT_SCOPE_HEX } from '#src/community/protocol/blobs/key-blobs.ts';
import { checkRotation, groupRekeyChunks, type RekeyRotation } from '#src/community/protocol/blobs/rekey-rotation.ts';
import { deriveBaseRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { readDissolvedAt } from '../control/dissolution.ts';
import { isServed } from './adopt-root.ts';
import { communityNow } from './community-now.ts';
import { finishRefound, type Founding } from './finish-refound.ts';
import { commitmentOf, foundNextRoot } from './found-next-root.ts';
import { withRoot } from './key-locks.ts';
import { foldStoredState } from './read-before-refounding.ts';
import { readRekeyScopes, storedRekeyChunks } from './read-rekey-scopes.ts';
import {
  clearRefoundJournal,
  getRefoundJournal,
  latestRefoundJournal,
  type RefoundJournal,
  refoundStage,
} from './refound-journal.ts';
import { REKEY_TEXTS, requireCipher } from './rekey-texts.ts';
import type { RefoundAccess, RefoundRequest } from './types.ts';

const TEXTS = messageDescriptorMap({
  finishedEarlier: {
    id: 'useRekey.finishedEarlier',
    defaultMessage: 'An earlier change of keys was unfinished and is done now. Try again to remove the rest.',
  },
  cantResume: {
    id: 'useRekey.cantResume',
    defaultMessage: 'This device no longer has what it needs to finish the earlier change of keys.',
  },
});

/**
 * Replaces the community's root and all keys below it. Resolves to `false` if it was only to resume and there was
 * nothing to resume. Rejects with a message for the user; the next call continues from there.
 */
export const refoundCommunity = (
  access: RefoundAccess,
  community: Community,
  request: RefoundRequest,
): Promise<boolean> => withRoot(access, community, (now) => refound(access, now, request));

async function refound(access: RefoundAccess, community: Community, request: RefoundRequest): Promise<boolean> {
  const { idHex } = community;
  const self = access.user.pubkey;
  const { exclude, isOwed, onProgress = () => {}, resumeOnly = false } = request;
  if (isOwed && !(await isOwed())) return true;
  if ((await readDissolvedAt(idHex)) !== undefined) throw new Error(translate(REKEY_TEXTS.dissolvedNoAdvance));
  requireCipher(access.user);
  const journal = await latestRefoundJournal(self, idHex);
  const isCovered = exclude.every((member) => journal?.exclude.includes(member));

  switch (journal && stageOf(journal, community)) {
    case 'unfinished':
      await finishRefound(access, await refoundResumeInput(community, journal!), onProgress);
      if (isCovered) return true;
      throw new Error(translate(TEXTS.finishedEarlier));

    case 'announced': {
      const { exclude: excluded, recipients } = journal!;
      const isSent = exclude.some((member) => recipients.includes(member));
      if (!resumeOnly && !isSent) {
        const united = { ...request, exclude: [...new Set([...excluded, ...exclude])] };
        await foundNextRoot(access, community, united, journal);
        return true;
      }
      // The members to be removed may already have that root. It is completed first and then replaced.
      await foundNextRoot(access, community, { keep: [], exclude: excluded, onProgress }, journal);
      if (isCovered) return true;
      const moved = communityNow(access, idHex);
      if (!moved || moved.rootEpoch <= community.rootEpoch) throw new Error(translate(TEXTS.finishedEarlier));
      await foundWithout(access, moved, request);
      return true;
    }

    case 'overtaken': {
      const { exclude: excluded, recipients } = journal!;
      const rotation = excluded.length > 0 ? await findPresentRotation(access.pool, community) : undefined;
      // Until that is known, everyone counts as having the current root.
      const holdsRoot = (member: Pubkey) => !rotation || isServed(rotation, member);
      const isHeld = excluded.some(holdsRoot);
      if (!isHeld) clearRefoundJournal(self, idHex);
      if (!isHeld && resumeOnly) return false;
      const keep = isHeld ? [...new Set([...recipients.filter(holdsRoot), ...request.keep])] : request.keep;
      const all = isHeld ? [...new Set([...excluded, ...exclude])] : exclude;
      const onlyKeep = request.onlyKeep === true || (isHeld && journal!.onlyKeep === true);
      await foundWithout(access, community, { keep, exclude: all, onlyKeep, onProgress });
      return true;
    }

    case 'finished':
    case undefined: {
      if (resumeOnly) return false;
      await foundWithout(access, community, request);
      return true;
    }
  }
}

/**
 * If another device of the account has already sent the next root to the members to be removed, founds another one
 * after it.
 */
async function foundWithout(access: RefoundAccess, community: Community, request: RefoundRequest): Promise<void> {
  if (await foundNextRoot(access, community, request)) return;
  const moved = communityNow(access, community.idHex);
  if (!moved || moved.rootEpoch <= community.rootEpoch) throw new Error(translate(TEXTS.finishedEarlier));
  await foundNextRoot(access, moved, request);
}

/** Whether this account has an unfinished key change that should be completed automatically. */
export function isRefoundOwed(self: Pubkey, community: Community): boolean {
  const journal = getRefoundJournal(self, community.idHex);
  return journal !== undefined && stageOf(journal, community) !== 'finished';
}

const stageOf = (journal: RefoundJournal, { root, rootEpoch }: Community) =>
  refoundStage(journal, rootEpoch, commitmentOf(rootEpoch, root));

/** Restores the data needed for the remaining steps. */
async function refoundResumeInput(next: Community, journal: RefoundJournal): Promise<Founding> {
  const priorRoot = next.heldRoots.find(({ epoch }) => String(epoch) === journal.priorEpoch);
  if (!priorRoot || !next.controlRoot || !next.controlPk) throw new Error(translate(TEXTS.cantResume));
  const { controlPk: _, controlRoot: __, ...rest } = next;
  const { controlPk, epoch, key } = priorRoot;
  const prior: Community = {
    ...rest,
    root: key,
    rootEpoch: epoch,
    ...(controlPk && { controlPk }),
    heldRoots: next.heldRoots.filter((root) => root.epoch <= epoch),
  };
  const { state } = await foldStoredState(prior);
  return { prior, next, state, journal };
}

/** The announcement of the current root; `undefined` if it can't be read completely. */
export async function findPresentRotation(
  pool: Pick<RelayPool, 'relay'>,
  community: Community,
): Promise<RekeyRotation | undefined> {
  const { heldRoots, id, refounder, rootEpoch } = community;
  const before = heldRoots.find(({ epoch }) => epoch === rootEpoch - 1n);
  if (!before) return undefined;
  const { rows } = await readRekeyScopes(pool, community, [
    { keys: [deriveBaseRekeyPseudonymKey(before.key, id, rootEpoch)] },
  ]);
  const chunks = await storedRekeyChunks(community, [{ scopeIdHex: ROOT_SCOPE_HEX, newEpoch: rootEpoch }], rows);
  return groupRekeyChunks(chunks).find(
    (rotation) =>
      rotation.complete && rotation.rotator === refounder && checkRotation(rotation, before.epoch, before.key).ok,
  );
}
