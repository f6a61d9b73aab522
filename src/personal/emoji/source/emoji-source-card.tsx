import { Check, Plus } from 'lucide-react';
import { useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { CustomEmojiImage } from '#src/media/pictures/custom-emoji-image.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useChangeEmojiList, useEmojiList } from '../packs/use-emoji-list.ts';
import { useEmojiSource } from './use-emoji-source.ts';

const MESSAGES = messageDescriptorMap({
  from: { id: 'emojiSourceFooter.from', defaultMessage: 'From' },
  added: { id: 'emojiPackCard.added', defaultMessage: 'Added' },
  signIn: { id: 'emojiPackCard.signInToAdd', defaultMessage: 'Sign in to add emoji packs' },
  addFailed: { id: 'emojiPackCard.addFailed', defaultMessage: "Couldn't add pack" },
  publishFailed: { id: 'emojiPackCard.publishFailed', defaultMessage: 'Publishing failed.' },
});

export interface EmojiSourceFooterProps {
  readonly url: string;
  /** The user who used the emoji. If undefined, only this device is searched. */
  readonly author?: string | undefined;
}

export interface EmojiSourceCardProps extends EmojiSourceFooterProps {
  readonly name: string;
}

/** A custom emoji, and the pack that contains it. */
export const EmojiSourceCard = ({ name, ...source }: EmojiSourceCardProps) => (
  <>
    <div className="flex items-center gap-2 px-3 py-2">
      <CustomEmojiImage name={name} url={source.url} className="size-8 object-contain" />
      <span className="min-w-0 truncate font-medium">:{name}:</span>
    </div>
    <EmojiSourceFooter {...source} />
  </>
);

/** The pack that contains an emoji, with a button to add it. */
export function EmojiSourceFooter({ url, author }: EmojiSourceFooterProps) {
  const { formatMessage } = useAppIntl();
  const { user } = useCurrentUser();
  const { source, isLoading } = useEmojiSource(url, author);
  const { data: list } = useEmojiList();
  const { mutate, isPending } = useChangeEmojiList();
  const [isAdded, setIsAdded] = useState(false);
  if (!source && !isLoading) return null;
  const isListed = isAdded || list?.packs.some(({ coord }) => coord === source?.coord);
  const add = (coord: string) => {
    if (!user) return void toast({ title: formatMessage(MESSAGES.signIn) });
    mutate(
      { type: 'add', coord },
      {
        onSuccess: () => setIsAdded(true),
        onError: ({ message }) =>
          toast({
            variant: 'destructive',
            title: formatMessage(MESSAGES.addFailed),
            description: message || formatMessage(MESSAGES.publishFailed),
          }),
      },
    );
  };
  return (
    <div className="flex min-h-10 items-center gap-2 border-t border-line px-3 py-1.5 text-sm">
      <span className="text-muted-foreground">{formatMessage(MESSAGES.from)}</span>
      {source ? (
        <>
          <bdi className="min-w-0 flex-1 truncate">{source.name}</bdi>
          {isListed ? (
            <span className="flex items-center gap-1 text-muted-foreground">
              <Check aria-hidden className="size-4" />
              {formatMessage(MESSAGES.added)}
            </span>
          ) : (
            <Button size="small" icon={<Plus className="size-4" />} busy={isPending} onClick={() => add(source.coord)}>
              {formatMessage(COMMON_MESSAGES.add)}
            </Button>
          )}
        </>
      ) : (
        <>
          <Skeleton className="h-4 flex-1" />
          <Skeleton className="h-7 w-14" />
        </>
      )}
    </div>
  );
}
