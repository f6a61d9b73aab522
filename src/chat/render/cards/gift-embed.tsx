import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { GiftBackdrop } from '#src/personal/sovra/celebration/gift-backdrop.tsx';
import { GiftBox } from '#src/personal/sovra/celebration/gift-box.tsx';
import { sovraGiftPath } from '#src/personal/sovra/gift-link.ts';
import { sovraNameStyle } from '#src/personal/sovra/membership.ts';
import { Link } from '#src/shell/routes/router.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { buttonClass } from '#src/shell/ui/inputs/button.tsx';
import { useProfileDisplayName } from '#src/shell/ui/people/display-name.ts';

const MESSAGES = messageDescriptorMap({
  fromYou: { id: 'giftEmbed.fromYou', defaultMessage: 'A gift from you' },
  from: { id: 'giftEmbed.from', defaultMessage: 'A gift from {name}' },
  view: { id: 'giftEmbed.view', defaultMessage: 'View' },
  open: { id: 'giftEmbed.open', defaultMessage: 'Open gift' },
});

export interface GiftEmbedProps {
  readonly from: string;
  /** The author of the message. Others can link to a person's gift too, so the card only names the giver as an author. */
  readonly author: string;
}

/** A link to a membership that a person gives away. */
export function GiftEmbed({ author, from }: GiftEmbedProps) {
  const { formatMessage } = useAppIntl();
  const name = useProfileDisplayName(useAuthor(from).data?.metadata, from);
  const isMine = useCurrentUser().user?.pubkey === from;
  const path = sovraGiftPath(from);
  return (
    <div className="relative isolate my-1 flex h-26 w-96 touch:h-31 max-w-full items-center gap-4 overflow-hidden rounded-lg border border-line px-4">
      <GiftBackdrop stars={false} className="-z-1" />
      <GiftBox rays={false} className="w-16 flex-none" />
      <div className="grid min-w-0 justify-items-start">
        {author === from && (
          <p className="max-w-full truncate text-sm">
            {isMine ? formatMessage(MESSAGES.fromYou) : formatMessage(MESSAGES.from, { name })}
          </p>
        )}
        <p className="max-w-full truncate text-lg font-semibold" {...sovraNameStyle('aurora')}>
          OSTREL Sovra
        </p>
        {path && (
          <Link to={path} className={cn(buttonClass({ variant: 'primary', size: 'small' }), 'mt-1')}>
            {formatMessage(isMine ? MESSAGES.view : MESSAGES.open)}
          </Link>
        )}
      </div>
    </div>
  );
}
