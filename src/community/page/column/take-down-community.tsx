// Removes what still leads to a dissolved community: the owner's invite links, and their listings on Discover.
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { ToastAction } from '#src/shell/ui/toasts/toast-action.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import {
  linkSignerOf,
  ownInviteLinks,
  revokeOwnInviteLinks,
} from '#src/community/admin/invites/revoke-invite-links.ts';
import type { DiscoverUnlist } from '#src/community/admin/listings/use-discover-unlist.ts';
import type { OpenCommunityAccess } from '#src/community/admin/use-community-change.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';

const MESSAGES = messageDescriptorMap({
  title: {
    id: 'dissolveMissToast.title',
    defaultMessage: 'Community dissolved, but not everything was taken down',
  },
  bothFailed: {
    id: 'dissolveMissToast.bothFailed',
    defaultMessage:
      'The community is dissolved, but some of your invite links still work and some of your Discover listings are still up.',
  },
  unlistFailed: {
    id: 'dissolveMissToast.unlistFailed',
    defaultMessage:
      "The community is dissolved and your invite links are revoked, but some of your Discover listings couldn't be removed.",
  },
  revokeFailed: {
    id: 'dissolveMissToast.revokeFailed',
    defaultMessage:
      "The community is dissolved and your Discover listings are removed, but some of your invite links couldn't be revoked and still work.",
  },
  takenDown: {
    id: 'tavrinePage.dissolve.linksTakenDown',
    defaultMessage: 'Invite links and listings taken down',
  },
  retryAlt: { id: 'dissolveMissToast.retryAlt', defaultMessage: 'Retry taking down invite links and listings' },
});

export type Missed = 'links' | 'listings';
/**
 * Removes the remaining links and listings, and finally the community from the account's list. Resolves to what couldn't
 * be removed. The next start continues with communities that are still in the list.
 */
export type TakeDown = () => Promise<readonly Missed[]>;

export interface ListingAccess extends Pick<DiscoverUnlist, 'unlistLinks'> {
  /** The account's links according to the community's entries. */
  readonly registered: readonly Hex64[];
}

export function planTakeDown(access: OpenCommunityAccess, { registered, unlistLinks }: ListingAccess): TakeDown {
  let signers: readonly Hex64[] | undefined;
  // Listings are found by their links, so this comes before these are revoked.
  const findSigners = async () =>
    (signers ??= [...registered, ...(await ownInviteLinks(access)).flatMap((link) => linkSignerOf(link) ?? [])]);
  const revoke = async () => {
    await findSigners();
    // The community's own list of links can't be changed any more.
    const { failed } = await revokeOwnInviteLinks(access, { skipRegistry: true });
    if (failed > 0) throw new Error('some links still work');
  };
  const unlist = async () => {
    const found = await findSigners();
    if (found.length > 0) await unlistLinks(found);
  };
  const steps = new Map<Missed, () => Promise<void>>([
    ['links', revoke],
    ['listings', unlist],
  ]);
  return async () => {
    const left = [...steps];
    const outcomes = await Promise.allSettled(left.map(([, run]) => run()));
    for (const [index, [step]] of left.entries()) if (outcomes[index]?.status === 'fulfilled') steps.delete(step);
    // If the list can't be changed, the community stays in it with an option to remove it.
    const removal = { type: 'remove', communityId: access.community.idHex } as const;
    if (steps.size === 0) await access.changeList(removal).catch(() => {});
    return [...steps.keys()];
  };
}

/** Uses toasts, because the page has been closed by then. */
export function reportMissed(takeDown: TakeDown, missed: readonly Missed[]): void {
  const tryAgain = async () => {
    const still = await takeDown();
    if (still.length === 0) toast({ title: translate(MESSAGES.takenDown) });
    else reportMissed(takeDown, still);
  };
  const [first, second] = missed;
  const text = second ? MESSAGES.bothFailed : first === 'links' ? MESSAGES.revokeFailed : MESSAGES.unlistFailed;
  toast({
    title: translate(MESSAGES.title),
    description: translate(text),
    variant: 'destructive',
    action: (
      <ToastAction altText={translate(MESSAGES.retryAlt)} onClick={() => void tryAgain()}>
        {translate(COMMON_MESSAGES.retry)}
      </ToastAction>
    ),
  });
}
