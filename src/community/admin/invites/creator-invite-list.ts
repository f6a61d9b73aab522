// The account's invite links across all of its devices. The relays hold the list encrypted for the account itself; the
// device's copy may be newer until they have accepted it.
import { nowSeconds } from '#src/core/clock.ts';
import { DEFAULT_COMMUNITY_RELAYS } from '#src/core/config/relays.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { deliverEvent } from '#src/core/publish/deliver-event.ts';
import { enqueueOutbox } from '#src/core/publish/outbox.ts';
import { queryRelaySet, type ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { ownListsPool } from '#src/accounts/lists/own/own-lists.ts';
import { mergeCreatorInviteLists, pruneExpiredInvites } from '#src/community/protocol/invites/creator-invite-list.ts';
import type { CreatorInviteList } from '#src/community/protocol/invites/types.ts';
import { INVITE_LIST_KIND } from '#src/community/protocol/kinds.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { type ListAccess, listHomeRelays } from '#src/community/sync/list/list-access.ts';
import { changeInviteCopy, type CreatorInviteListCopy, keepInvites } from './creator-invite-copy.ts';
import { type FoldedCreatorInvites, foldCreatorInvites, isSameList } from './fold-creator-invites.ts';

const TEXTS = messageDescriptorMap({
  nip44Unsupported: { id: 'useInvites.nip44Unsupported', defaultMessage: "Your way of signing in can't encrypt." },
  undecryptable: {
    id: 'useInvites.listUndecryptable',
    defaultMessage:
      "Couldn't read the list of your invite links, so nothing was saved: you could no longer revoke them.",
  },
  unconfirmed: {
    id: 'useInvites.listUnconfirmed',
    defaultMessage: "Your relays didn't send the list of your invite links, so nothing was saved. Try again later.",
  },
  notAccepted: {
    id: 'useInvites.noRelayAcceptedList',
    defaultMessage: 'No relay took the list of your invite links. Try again later.',
  },
  cannotEncrypt: {
    id: 'usePublishPortableSetup.cannotEncryptInvites',
    defaultMessage: "Your way of signing in can't encrypt the list of your invite links.",
  },
  signerMismatch: { id: 'useCommunityList.signerMismatch', defaultMessage: 'The signer returned a different account' },
});
const RELAY_TIMEOUT_MS = 8_000;

export interface InviteReading extends FoldedCreatorInvites {
  readonly answered: readonly RelayUrl[];
  /** Whether one of the account's home relays answered. Others may have an outdated list or none. */
  readonly isConfirmed: boolean;
}

/**
 * Adds links and revocations, first on this device and then on the relays. If publishing fails, the next read of the
 * list publishes them.
 */
export async function updateCreatorInviteList(
  access: ListAccess,
  change: Partial<CreatorInviteList>,
): Promise<CreatorInviteList> {
  if (!access.user.signer.nip44) throw new Error(translate(TEXTS.nip44Unsupported));
  await keepInvites(access, change);
  return inTurn(access, async () => publishInvites(access, await readInvites(access)));
}

/** All links created on any of the account's devices that haven't been revoked. */
export const readCreatorInviteList = async (access: ListAccess, signal?: AbortSignal): Promise<CreatorInviteList> =>
  (await readConfirmedInvites(access, signal)).list;

/** `isConfirmed` is `false` if revocations from other devices may be missing. */
export const readConfirmedInvites = (
  access: ListAccess,
  signal?: AbortSignal,
): Promise<{ readonly list: CreatorInviteList; readonly isConfirmed: boolean }> =>
  inTurn(access, async () => {
    const reading = await readInvites(access, signal, ownListsPool(access.pool, access.user.pubkey));
    const { isConfirmed, isUnreadable } = reading;
    const copy = await takeInInvites(access, reading);
    if (copy.needsPublish && isConfirmed && !isUnreadable) {
      await publishInvites(access, await readInvites(access, signal)).catch((error: Error) =>
        syncLog('invites', `creator list not published (${error.message}); the next reading tries again`),
      );
    }
    return { list: copy.list, isConfirmed: isConfirmed && !isUnreadable };
  });

/**
 * Only trusts the account's home relays, because others may lack recent changes by other devices. `undefined` if those
 * didn't answer.
 */
export const readNewestInvites = (access: ListAccess): Promise<CreatorInviteList | undefined> =>
  inTurn(access, async () => {
    const reading = await readInvites(access);
    const { list } = await takeInInvites(access, reading);
    return reading.isConfirmed && !reading.isUnreadable ? list : undefined;
  });

/**
 * Merges the lists of all relays and of this device, and publishes the result. Rejects like `updateCreatorInviteList`.
 */
export const joinCreatorInvites = (access: ListAccess): Promise<void> =>
  inTurn(access, async () => {
    const reading = await readInvites(access);
    const copy = await takeInInvites(access, reading);
    if (!copy.needsPublish && reading.isWhole && isSettled(copy.list, reading.list)) return;
    if (!access.user.signer.nip44) throw new Error(translate(TEXTS.cannotEncrypt));
    await publishInvites(access, reading);
  });

/** Merges the relays' list into the device's copy. */
export const takeInInvites = (access: ListAccess, reading: FoldedCreatorInvites): Promise<CreatorInviteListCopy> =>
  changeInviteCopy(access, (known) => {
    const { needsPublish, ...rest } = known;
    const list = mergeCreatorInviteLists(rest.list, reading.list);
    const newestCreatedAt = Math.max(rest.newestCreatedAt, reading.newestCreatedAt);
    const isOwed = needsPublish && !isSettled(list, reading.list);
    const isKnown = newestCreatedAt === rest.newestCreatedAt && isSameList(list, rest.list) && isOwed === needsPublish;
    return isKnown ? known : { list, newestCreatedAt, ...(isOwed && { needsPublish }) };
  });

const inTurn = <Result>({ user }: ListAccess, task: () => Promise<Result>): Promise<Result> =>
  runSerialByKey(`invite list ${user.pubkey}`, task);

/** Ignores expired links, which needn't be published. */
const isSettled = (list: CreatorInviteList, onRelays: CreatorInviteList): boolean =>
  isSameList(pruneExpiredInvites(list, nowSeconds()), pruneExpiredInvites(onRelays, nowSeconds()));

/** Reads the list from relays only, ignoring the device's copy. */
export async function readInvites(
  access: ListAccess,
  signal?: AbortSignal,
  pool: ReadingPool = access.pool,
): Promise<InviteReading> {
  const { relays, user } = access;
  const filter = { kinds: [INVITE_LIST_KIND], authors: [user.pubkey], limit: 1 };
  const { answered, events } = await queryRelaySet(pool, [...relays, ...DEFAULT_COMMUNITY_RELAYS], [filter], signal, {
    timeoutMs: RELAY_TIMEOUT_MS,
  });
  const folded = await foldCreatorInvites(events, user);
  return { ...folded, answered, isConfirmed: listHomeRelays(access).some((url) => answered.includes(url)) };
}

/** Refuses if the new edition could overwrite secrets that this device doesn't have. */
async function publishInvites(access: ListAccess, reading: InviteReading): Promise<CreatorInviteList> {
  const { pool, user } = access;
  const { answered, isConfirmed, isUnreadable } = reading;
  if (isUnreadable) throw new Error(translate(TEXTS.undecryptable));
  if (!isConfirmed) throw new Error(translate(TEXTS.unconfirmed));
  const copy = await changeInviteCopy(access, ({ list, newestCreatedAt }) => ({
    list: mergeCreatorInviteLists(reading.list, list),
    newestCreatedAt: Math.max(nowSeconds(), reading.newestCreatedAt + 1, newestCreatedAt + 1),
    needsPublish: true,
  }));
  const list = pruneExpiredInvites(copy.list, nowSeconds());
  const event = await user.signer.signEvent({
    kind: INVITE_LIST_KIND,
    content: await user.signer.nip44!.encrypt(user.pubkey, JSON.stringify(list)),
    tags: [],
    created_at: copy.newestCreatedAt,
  });
  if (event.pubkey !== user.pubkey) throw new Error(translate(TEXTS.signerMismatch));
  await enqueueOutbox(event, undefined, answered, { inheritPendingTargets: false });
  const { accepted } = await deliverEvent(pool, event, { relays: answered }, RELAY_TIMEOUT_MS);
  if (accepted.length === 0) throw new Error(translate(TEXTS.notAccepted));
  await changeInviteCopy(access, (current) => {
    // A link created in the meantime still has to be published.
    const { needsPublish: _, ...settled } = { ...current, list };
    return isSettled(current.list, list) ? settled : current;
  });
  return list;
}
