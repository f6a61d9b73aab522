// The user's own quick reactions, synced between their devices.
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { changeList } from '#src/accounts/lists/own/change-list.ts';
import type { ListAccess } from '#src/accounts/lists/own/read-list.ts';
import type { ListCache, ListData } from '#src/accounts/lists/own/use-own-list.ts';
import {
  buildQuickReactionListTags,
  parseQuickReactionTags,
  QUICK_REACTIONS_KIND,
  type QuickReaction,
} from './quick-reaction-tags.ts';

const MESSAGES = messageDescriptorMap({
  unreachable: {
    id: 'useQuickReactionList.unreachable',
    defaultMessage: "Couldn't reach your relays to check your quick reactions. Nothing was changed.",
  },
  changedElsewhere: {
    id: 'useQuickReactionList.changedElsewhere',
    defaultMessage: 'Your quick reactions changed on another device. Check them and try again.',
  },
});

export interface QuickReactionListData extends ListData {
  readonly reactions: readonly QuickReaction[];
}

export const quickReactionListOf = (event: Rumor | null | undefined): QuickReactionListData => ({
  event: event ?? null,
  reactions: parseQuickReactionTags(event),
});

/** When this is thrown, the newer list is already in the cache, so that the user can review it. */
export class QuickReactionsChangedError extends Error {
  override readonly name = 'QuickReactionsChangedError';
}

export interface QuickReactionChange {
  readonly reactions: readonly QuickReaction[];
  /** The id of the edition that the user was shown, or null if there was none. */
  readonly basis: string | null;
}

/** Never overwrites an edition that the user hasn't seen. */
export const saveQuickReactions = (
  access: ListAccess,
  cache: ListCache<QuickReactionListData>,
  { reactions, basis }: QuickReactionChange,
): Promise<NostrEvent> =>
  changeList(access, {
    kind: QUICK_REACTIONS_KIND,
    unconfirmed: MESSAGES.unreachable,
    known: () => cache.get()?.event,
    edit: ({ newest, isComplete }) => {
      if ((newest?.id ?? null) !== basis) {
        cache.set(quickReactionListOf(newest), isComplete);
        throw new QuickReactionsChangedError(translate(MESSAGES.changedElsewhere));
      }
      return { tags: buildQuickReactionListTags(newest, reactions), content: newest?.content ?? '' };
    },
    keep: (event, { isComplete }) => cache.set(quickReactionListOf(event), isComplete),
  });
