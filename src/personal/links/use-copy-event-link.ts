import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { copyOrTell } from '#src/shell/ui/copy-or-tell.ts';
import { toast } from '#src/shell/ui/toast.ts';
import { eventNaddr, naddrShareUrl } from './naddr-link.ts';

const LINK_COPIED = messageDescriptor({ id: 'useNaddrLink.linkCopied', defaultMessage: 'Link copied' });

/** For an event that has a link: copies it and says so. Nothing for others. */
export function useCopyEventLink(): (event: Rumor) => (() => Promise<void>) | undefined {
  const relays = normalizeRelayList(useSetting('appRelays'));
  return (event) => {
    const naddr = eventNaddr(event, relays);
    if (!naddr) return undefined;
    return async () => {
      if (await copyOrTell(naddrShareUrl(naddr))) toast({ title: translate(LINK_COPIED) });
    };
  };
}
