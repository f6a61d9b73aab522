import type { NostrEvent } from '#src/core/contracts/events.ts';
import { translate } from '#src/i18n/translate.ts';
import { changeList, evenIfQueued } from '../own/change-list.ts';
import type { ListAccess } from '../own/read-list.ts';
import { FOLLOW_LIST_KIND } from './follow-list.ts';
import { longFollowListText } from './long-follow-list.ts';

const UNCONFIRMED = {
  id: 'useFollowActions.unconfirmed',
  defaultMessage: 'None of your relays could show whom you follow, so nothing was changed.',
};

const TOO_LONG_FOR_SIGNER = {
  id: 'useFollowActions.tooLongForSigner',
  defaultMessage:
    'Your follow list is too long for your remote signer. Log in with a browser extension to change it. If it has only just become too long, unfollowing somebody helps as well.',
};

interface FollowChange {
  readonly pubkey: string;
  readonly follows: boolean;
}

/** Follows or unfollows a user. `keep` gets the new list as soon as it is safely stored. */
export async function changeFollow(
  access: ListAccess,
  { pubkey, follows }: FollowChange,
  keep?: (event: NostrEvent) => void,
): Promise<void> {
  const change = changeList(access, {
    kind: FOLLOW_LIST_KIND,
    unconfirmed: UNCONFIRMED,
    describeFull: ({ event }) => (event ? longFollowListText(event, access.relays) : translate(TOO_LONG_FOR_SIGNER)),
    edit: ({ newest }) => {
      const tags = newest?.tags ?? [];
      const isPerson = ([name, value]: readonly string[]) => name === 'p' && value === pubkey;
      if (tags.some(isPerson) === follows) return undefined;
      return {
        tags: follows ? [...tags, ['p', pubkey]] : tags.filter((tag) => !isPerson(tag)),
        content: newest?.content ?? '',
      };
    },
    ...(keep && { keep }),
  });
  await evenIfQueued(change);
}
