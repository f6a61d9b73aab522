import type { Rumor } from '#src/core/contracts/events.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { copyOrToast } from '#src/shell/ui/toasts/copy-or-toast.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { naddrShareUrl } from './naddr-link.ts';
import { useEventNaddr } from './use-event-naddr.ts';

const LINK_COPIED = messageDescriptor({ id: 'useNaddrLink.linkCopied', defaultMessage: 'Link copied' });

/**
 * Returns a function that copies the event's link and resolves to whether that worked. Undefined if the event has no
 * link.
 */
export function useCopyEventLink(): (event: Rumor) => (() => Promise<boolean>) | undefined {
  const naddrOf = useEventNaddr();
  return (event) => {
    const naddr = naddrOf(event);
    if (!naddr) return undefined;
    return async () => {
      const isCopied = await copyOrToast(naddrShareUrl(naddr));
      if (isCopied) toast({ title: translate(LINK_COPIED) });
      return isCopied;
    };
  };
}
