import { deviceMs } from '#src/core/clock.ts';
import { isTooLargeError } from '#src/core/contracts/errors.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { isSignerSilent } from '../../signers/signer-silence.ts';
import { ListUnreadError } from '../own/change-list.ts';
import type { ListAccess } from '../own/read-list.ts';
import { changeLocalBlocks, type LocalBlock, readLocalBlocks } from './local-blocks.ts';
import { withBlocked, withoutBlocked } from './mute-list.ts';
import { updateMuteList } from './update-mute-list.ts';

const MESSAGES = messageDescriptorMap({
  blockFailed: { id: 'useMuteList.blockFailed', defaultMessage: "Couldn't block" },
  unblockFailed: { id: 'useMuteList.unblockFailed', defaultMessage: "Couldn't unblock" },
  onlyHere: { id: 'useMuteList.onlyHere.title', defaultMessage: 'Your block list is full' },
  onlyHereText: {
    id: 'useMuteList.onlyHere.description',
    defaultMessage: 'This person is only blocked on this device. Your other devices still show them.',
  },
  onlyHereForSigner: {
    id: 'useMuteList.onlyHere.signer',
    defaultMessage:
      'It is too long for your remote signer, so this person is only blocked on this device. To block people on all your devices, log in with a browser extension.',
  },
});

/** A week. The user has seen the list on other devices since, and may have changed their mind there. */
const OUTDATED_MS = 604_800_000;

/** Gets the published list if it was changed. */
type Show = (pubkeys: readonly string[]) => Promise<void>;

/**
 * Blocks or unblocks a user. If the page is closed before the list is published, the next start publishes it. If the list
 * is full, the user is only blocked on this device.
 */
export async function changeBlock(access: ListAccess, person: string, isBlocked: boolean, show: Show): Promise<void> {
  const before = (await readLocalBlocks(access.user.pubkey))[person];
  await note(access, person, { isBlocked, madeMs: deviceMs() });
  try {
    await publishBlock(access, person, isBlocked, show);
  } catch (error) {
    // If the user was only blocked on this device, the list doesn't have to change.
    const isDone = before?.isOnlyHere && isTooLargeError(error);
    await forget(access, person, isBlocked, before?.isOnlyHere && !isDone ? before : undefined);
    if (!isDone) throw error;
  }
}

/** Publishes what earlier visits have left, unless that is outdated. Reports what is refused. */
export async function finishBlocks(access: ListAccess, show: Show): Promise<void> {
  const { pubkey } = access.user;
  for (const person of Object.keys(await readLocalBlocks(pubkey))) {
    // The user may have changed it while others were being published.
    const block = (await readLocalBlocks(pubkey))[person];
    if (!block || block.isOnlyHere) continue;
    if (isOutdated(block)) {
      await forget(access, person, block.isBlocked, block.isBlocked ? { ...block, isOnlyHere: true } : undefined);
      continue;
    }
    try {
      await publishBlock(access, person, block.isBlocked, show);
    } catch (error) {
      if (error instanceof ListUnreadError || isSignerSilent(error)) return; // The next start tries again.
      await forget(access, person, block.isBlocked);
      toastFailure(translate(block.isBlocked ? MESSAGES.blockFailed : MESSAGES.unblockFailed), error);
    }
  }
}

async function publishBlock(access: ListAccess, person: string, isBlocked: boolean, show: Show): Promise<void> {
  try {
    const updated = await updateMuteList(access, isBlocked ? withBlocked(person) : withoutBlocked(person));
    if (updated) await show(updated.pubkeys);
  } catch (error) {
    if (!isBlocked || !isTooLargeError(error)) throw error;
    await note(access, person, { isBlocked, isOnlyHere: true });
    const text = error.limitedBy === 'signer' ? MESSAGES.onlyHereForSigner : MESSAGES.onlyHereText;
    toast({ title: translate(MESSAGES.onlyHere), description: translate(text) });
    return;
  }
  await forget(access, person, isBlocked);
}

// The clock may have been set back since.
const isOutdated = ({ madeMs = deviceMs() }: LocalBlock): boolean => Math.abs(deviceMs() - madeMs) > OUTDATED_MS;

const note = ({ user }: ListAccess, person: string, block: LocalBlock): Promise<void> =>
  changeLocalBlocks(user.pubkey, (blocks) => ({ ...blocks, [person]: block }));

/** Restores the `former` note, if any. Does nothing if the user has changed their mind meanwhile. */
const forget = ({ user }: ListAccess, person: string, isBlocked: boolean, former?: LocalBlock): Promise<void> =>
  changeLocalBlocks(user.pubkey, (blocks) => {
    if (blocks[person]?.isBlocked !== isBlocked) return blocks;
    const { [person]: _, ...others } = blocks;
    return former ? { ...others, [person]: former } : others;
  });
