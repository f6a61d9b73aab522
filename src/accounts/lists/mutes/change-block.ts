import { isTooLargeError } from '#src/core/contracts/errors.ts';
import { isSignerSilent } from '../../signers/signer-silence.ts';
import { ListUnreadError } from '../own/change-list.ts';
import type { ListAccess } from '../own/read-list.ts';
import { changeLocalBlocks, type LocalBlock, readLocalBlocks } from './local-blocks.ts';
import { withBlocked, withoutBlocked } from './mute-list.ts';
import { updateMuteList } from './update-mute-list.ts';

/** Gets the published list if it was changed. */
type Show = (pubkeys: readonly string[]) => Promise<void>;

/**
 * Blocks or unblocks a user. If the page is closed before the list is published, the next start publishes it. Resolves
 * to `false` if the list is full, so that the user is only blocked on this device.
 */
export async function changeBlock(
  access: ListAccess,
  person: string,
  isBlocked: boolean,
  show: Show,
): Promise<boolean> {
  await note(access, person, { isBlocked });
  try {
    return await publishBlock(access, person, isBlocked, show);
  } catch (error) {
    await forget(access, person, isBlocked);
    throw error;
  }
}

/** Publishes what earlier visits have left. */
export async function finishBlocks(access: ListAccess, show: Show): Promise<void> {
  const { pubkey } = access.user;
  for (const person of Object.keys(await readLocalBlocks(pubkey))) {
    // The user may have changed it while others were being published.
    const block = (await readLocalBlocks(pubkey))[person];
    if (!block || block.isOnlyHere) continue;
    try {
      await publishBlock(access, person, block.isBlocked, show);
    } catch (error) {
      if (error instanceof ListUnreadError || isSignerSilent(error)) return; // The next start tries again.
      await forget(access, person, block.isBlocked);
    }
  }
}

async function publishBlock(access: ListAccess, person: string, isBlocked: boolean, show: Show): Promise<boolean> {
  try {
    const updated = await updateMuteList(access, isBlocked ? withBlocked(person) : withoutBlocked(person));
    if (updated) await show(updated.pubkeys);
  } catch (error) {
    if (!isBlocked || !isTooLargeError(error)) throw error;
    await note(access, person, { isBlocked, isOnlyHere: true });
    return false;
  }
  await forget(access, person, isBlocked);
  return true;
}

const note = ({ user }: ListAccess, person: string, block: LocalBlock): Promise<void> =>
  changeLocalBlocks(user.pubkey, (blocks) => ({ ...blocks, [person]: block }));

/** Does nothing if the user has changed their mind meanwhile. */
const forget = ({ user }: ListAccess, person: string, isBlocked: boolean): Promise<void> =>
  changeLocalBlocks(user.pubkey, (blocks) => {
    if (blocks[person]?.isBlocked !== isBlocked) return blocks;
    const { [person]: _, ...others } = blocks;
    return others;
  });
