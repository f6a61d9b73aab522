import { Pencil } from 'lucide-react';
import { useState } from 'react';
import {
  emojiPackAbout,
  emojiPackEmojis,
  emojiPackImage,
  emojiPackTitle,
} from '#src/accounts/lists/emoji/emoji-pack.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useMediaHostHold } from '#src/media/hold/media-hold.ts';
import { CustomEmojiImage } from '#src/media/pictures/custom-emoji-image.tsx';
import { FallbackImage } from '#src/media/pictures/fallback-image.tsx';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { SharedCard } from '../../links/shared-card.tsx';
import { packAddress, useChangeEmojiList, useEmojiList } from './use-emoji-list.ts';

const MESSAGES = messageDescriptorMap({
  pack: { id: 'emojiPackSettings.fallbackName', defaultMessage: 'Emoji pack' },
  added: { id: 'emojiPackCard.added', defaultMessage: 'Added' },
  add: { id: 'emojiPackCard.add', defaultMessage: '{count, plural, one {Add # emoji} other {Add # emojis}}' },
  addPack: { id: 'emojiPackCard.addPack', defaultMessage: 'Add pack' },
  remove: { id: 'emojiPackCard.remove', defaultMessage: 'Remove' },
  noEmojis: { id: 'emojiPackSettings.noEmojis', defaultMessage: 'This pack has no emojis.' },
  edit: { id: 'emojiPackDialog.editTitle', defaultMessage: 'Edit emoji pack' },
  copyLink: { id: 'emojiPackDialog.copyLink', defaultMessage: 'Copy emoji pack link' },
  signIn: { id: 'emojiPackCard.signIn', defaultMessage: 'Sign in to add emoji packs' },
  removed: { id: 'emojiPackSettings.removed', defaultMessage: 'Emoji pack removed' },
  addFailed: { id: 'emojiPackCard.addFailed', defaultMessage: "Couldn't add pack" },
  removeFailed: { id: 'emojiPackSettings.removeFailed', defaultMessage: "Couldn't remove pack" },
  publishFailed: { id: 'emojiPackSettings.publishFailed', defaultMessage: 'Publishing failed.' },
});

export const MAX_SHOWN_EMOJIS = 16;

const EmojiPackDialog = lazyPart('elsewhere', async () => (await import('./emoji-pack-dialog.tsx')).EmojiPackDialog);

/** A shared emoji pack, with a button to add it to the user's own emoji. */
export function EmojiPackCard({ event }: { readonly event: Rumor }) {
  const { formatMessage } = useAppIntl();
  const { user } = useCurrentUser();
  const { data: list } = useEmojiList();
  const { mutate, isPending } = useChangeEmojiList();
  const [isEditing, setIsEditing] = useState(false);
  const isHeld = useMediaHostHold(event.pubkey, undefined);
  const coord = packAddress(event);
  const title = emojiPackTitle(event);
  const emojis = emojiPackEmojis(event);
  const icon = emojiPackImage(event);
  const isListed = list?.packs.some((pack) => pack.coord === coord) ?? false;

  const toggle = () => {
    if (!user) return void toast({ title: formatMessage(MESSAGES.signIn) });
    mutate(
      { type: isListed ? 'remove' : 'add', coord },
      {
        onSuccess: () => isListed && toast({ title: formatMessage(MESSAGES.removed), description: title }),
        onError: ({ message }) =>
          toast({
            variant: 'destructive',
            title: formatMessage(isListed ? MESSAGES.removeFailed : MESSAGES.addFailed),
            description: message || formatMessage(MESSAGES.publishFailed),
          }),
      },
    );
  };
  const actionLabel = () => {
    if (isListed) return formatMessage(MESSAGES.remove);
    return emojis.length > 0 ? formatMessage(MESSAGES.add, { count: emojis.length }) : formatMessage(MESSAGES.addPack);
  };

  return (
    <SharedCard
      event={event}
      title={title}
      icon={
        icon &&
        !isHeld(icon) && <FallbackImage src={icon} alt="" className="size-5 flex-none rounded-xs object-cover" />
      }
      tag={formatMessage(isListed ? MESSAGES.added : MESSAGES.pack)}
      description={emojiPackAbout(event)}
      author={event.pubkey}
      copyLabel={formatMessage(MESSAGES.copyLink)}
      actions={
        <>
          <Button
            size="small"
            variant={isListed ? 'ghost' : 'secondary'}
            busy={isPending}
            disabled={!isListed && emojis.length === 0}
            className="me-auto"
            onClick={toggle}
          >
            {actionLabel()}
          </Button>
          {user?.pubkey === event.pubkey && (
            <IconButton label={formatMessage(MESSAGES.edit)} onClick={() => setIsEditing(true)}>
              <Pencil />
            </IconButton>
          )}
          {isEditing && (
            <AskedPart onFailure={() => setIsEditing(false)}>
              <EmojiPackDialog editing={event} onClose={() => setIsEditing(false)} />
            </AskedPart>
          )}
        </>
      }
    >
      <div className="flex h-full flex-wrap content-center items-center gap-1 bg-wash px-3">
        {emojis
          .slice(0, MAX_SHOWN_EMOJIS)
          .map(
            ({ shortcode, url }) =>
              !isHeld(url) && (
                <CustomEmojiImage key={shortcode} name={shortcode} url={url} className="size-7 object-contain" />
              ),
          )}
        {emojis.length > MAX_SHOWN_EMOJIS && (
          <span className="text-sm text-muted-foreground">+{emojis.length - MAX_SHOWN_EMOJIS}</span>
        )}
        {emojis.length === 0 && <span className="text-muted-foreground">{formatMessage(MESSAGES.noEmojis)}</span>}
      </div>
    </SharedCard>
  );
}
