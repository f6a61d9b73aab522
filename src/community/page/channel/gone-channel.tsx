import { MessageCircleOff } from 'lucide-react';
import { useEffect, useState, useSyncExternalStore } from 'react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { CHAT_MESSAGE_KIND, COMMENT_KIND } from '#src/core/nostr/kinds.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useDelayedFlag } from '#src/shell/gestures/use-delayed-flag.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { copyOrToast } from '#src/shell/ui/toasts/copy-or-toast.ts';
import { composerDrafts } from '#src/chat/composer/draft/composer-drafts.ts';
import { unsentTextOf } from '#src/chat/composer/draft/unsent-text.ts';
import { getOutboxEntry } from '#src/community/sync/outbox/channel-outbox.ts';
import { usePendingSendStates } from '#src/community/sync/outbox/use-pending-send-states.ts';

const MESSAGES = messageDescriptorMap({
  gone: {
    id: 'tavrinePage.gone.title',
    defaultMessage: "This channel isn't here. It was deleted, or you don't have access to it.",
  },
  unsent: { id: 'tavrinePage.gone.unsent', defaultMessage: "What you wrote here wasn't sent:" },
});

const TEXT_KINDS: ReadonlySet<number> = new Set([CHAT_MESSAGE_KIND, COMMENT_KIND]);
/** How long a newly created channel may take to arrive. */
const ARRIVES_WITHIN_MS = 1_000;

/**
 * Shown instead of a channel that the user can't access. Drafts for it aren't moved to another channel automatically.
 */
export function GoneChannel({ id }: { readonly id: string }) {
  const { formatMessage } = useAppIntl();
  const isGone = useDelayedFlag(true, ARRIVES_WITHIN_MS);
  const draft = useSyncExternalStore(subscribeDrafts, () => unsentTextOf(id));
  const unsent = [...useWaitingTexts(id), draft].filter(Boolean).join('\n\n');
  const [copied, setCopied] = useState<string>();
  useEffect(() => {
    markBootSettled();
    void composerDrafts.ready();
  }, []);
  if (!isGone) return <Spinner className="m-auto size-6" />;
  return (
    <div role="status" className="flex min-h-0 flex-1 flex-col overflow-y-auto">
      <EmptyState
        icon={<MessageCircleOff />}
        action={
          unsent && (
            <>
              <p className="text-muted-foreground">{formatMessage(MESSAGES.unsent)}</p>
              <p className="max-h-60 w-full overflow-y-auto rounded-lg bg-secondary px-4 py-3 text-start wrap-anywhere whitespace-pre-wrap select-text">
                {unsent}
              </p>
              <Button onClick={() => void copyOrToast(unsent).then((isCopied) => isCopied && setCopied(unsent))}>
                {formatMessage(copied === unsent ? COMMON_MESSAGES.copied : COMMON_MESSAGES.copy)}
              </Button>
            </>
          )
        }
      >
        {formatMessage(MESSAGES.gone)}
      </EmptyState>
    </div>
  );
}

/** Messages sent while offline, before the channel disappeared. */
function useWaitingTexts(id: string): readonly string[] {
  const entries = [...usePendingSendStates(id as ChannelId).keys()].map(getOutboxEntry);
  return entries.flatMap((entry) => (entry && TEXT_KINDS.has(entry.kind) ? entry.content.trim() : []));
}

const subscribeDrafts = (onChange: () => void) => composerDrafts.subscribe(onChange);
