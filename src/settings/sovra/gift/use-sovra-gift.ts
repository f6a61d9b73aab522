import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { sovraGiftUrl } from '#src/personal/sovra/gift-link.ts';
import { setPendingShare } from '#src/shell/launch/pending-share.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';

const MESSAGES = messageDescriptorMap({
  gift: { id: 'sovraGift.message', defaultMessage: 'I got you OSTREL Sovra! \u{1F381}' },
  thanks: { id: 'sovraGift.thanks', defaultMessage: 'Thanks for the Sovra! \u{1F48E}' },
});

/** The message with which a user sends a gift link. */
export const sovraGiftMessage = (url: string): string => `${translate(MESSAGES.gift)}\n${url}`;

export const sovraThanks = (): string => translate(MESSAGES.thanks);

/** The signed-in account's gift link, which it can share as often as it wants. */
export function useSovraGift() {
  const navigate = useNavigate();
  const { user } = useCurrentUser();
  const url = user && sovraGiftUrl(user.pubkey);
  return {
    url,
    /** The user chooses the conversation. */
    sendToChat: () => {
      if (!url) return;
      setPendingShare({ text: sovraGiftMessage(url), files: [] });
      void navigate('/share');
    },
  };
}
