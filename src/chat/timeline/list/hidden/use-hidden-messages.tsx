import { useSyncExternalStore } from 'react';
import { getActivePubkey, subscribeActivePubkey } from '#src/core/config/active-account.ts';
import { translate } from '#src/i18n/translate.ts';
import { removedMessageIds, subscribeRemovedMessages } from '#src/core/store/removed-messages.ts';
import { ToastAction } from '#src/shell/ui/toasts/toast-action.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { hiddenMessageIds, hideMessage, subscribeHiddenMessages, unhideMessage } from './hidden-messages.ts';

const MESSAGES = {
  title: { id: 'useHiddenMessages.hidden.title', defaultMessage: 'Message hidden' },
  description: {
    id: 'useHiddenMessages.hidden.description',
    defaultMessage: 'Removed from your view on this device.',
  },
  undo: { id: 'useHiddenMessages.undo', defaultMessage: 'Undo' },
  undoAlt: { id: 'useHiddenMessages.undoAlt', defaultMessage: 'Undo hiding this message' },
};

export interface HiddenMessages {
  /** Messages hidden here, and those removed from the device after a report. */
  readonly hiddenIds: ReadonlySet<string>;
  readonly canHide: boolean;
  /** Also offers to undo it. */
  readonly hide: (id: string) => void;
  readonly unhide: (id: string) => void;
}

export function useHiddenMessages(): HiddenMessages {
  const pubkey = useSyncExternalStore(subscribeActivePubkey, getActivePubkey, () => null);
  const hidden = useSyncExternalStore(subscribeHiddenMessages, () => hiddenMessageIds(pubkey));
  const removed = useSyncExternalStore(subscribeRemovedMessages, () => removedBy(pubkey ?? undefined));
  return {
    hiddenIds: joinSets(hidden, removed),
    canHide: pubkey !== null,
    hide: (id) => {
      if (!pubkey) return;
      hideMessage(pubkey, id);
      toast({
        title: translate(MESSAGES.title),
        description: translate(MESSAGES.description),
        action: (
          <ToastAction altText={translate(MESSAGES.undoAlt)} onClick={() => unhideMessage(pubkey, id)}>
            {translate(MESSAGES.undo)}
          </ToastAction>
        ),
      });
    },
    unhide: (id) => unhideMessage(pubkey, id),
  };
}

const NONE: ReadonlySet<string> = new Set();
/** Without an account the store returns a new empty set each time, which would render endlessly. */
const removedBy = (pubkey: Parameters<typeof removedMessageIds>[0]): ReadonlySet<string> =>
  pubkey ? removedMessageIds(pubkey) : NONE;

function joinSets(a: ReadonlySet<string>, b: ReadonlySet<string>): ReadonlySet<string> {
  if (a.size === 0 || b.size === 0) return a.size === 0 ? b : a;
  return new Set([...a, ...b]);
}
