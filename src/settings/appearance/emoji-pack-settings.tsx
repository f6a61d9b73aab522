import { CloudOff, Pencil, Plus, Smile, X } from 'lucide-react';
import { useState } from 'react';
import { emojiPackEmojis, emojiPackImage, emojiPackTitle } from '#src/accounts/lists/emoji/emoji-pack.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { parseAddressCoordinate } from '#src/core/nostr/nip19.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { CustomEmojiImage } from '#src/media/pictures/custom-emoji-image.tsx';
import { FallbackImage } from '#src/media/pictures/fallback-image.tsx';
import {
  useChangeEmojiList,
  useEmojiList,
  usePublishedEmojiPacks,
  type EmojiPack,
} from '#src/personal/emoji/packs/use-emoji-list.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { lazyPart, wayTo } from '#src/shell/ui/parts/lazy-part.tsx';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';

const MESSAGES = messageDescriptorMap({
  footer: {
    id: 'settingsPage.emojis.footer',
    defaultMessage: 'Packs you publish or add show up in the emoji picker on every device.',
  },
  loading: { id: 'emojiPackSettings.loading', defaultMessage: 'Loading your emoji packs…' },
  published: { id: 'emojiPackSettings.published', defaultMessage: 'Published' },
  added: { id: 'emojiPackSettings.added', defaultMessage: 'Added' },
  readError: {
    id: 'emojiPackSettings.readError',
    defaultMessage: "Couldn't read your emoji list. Check your connection and try again.",
  },
  empty: {
    id: 'emojiPackSettings.emptyOwn',
    defaultMessage: 'No emoji packs yet. Create your own to use custom emoji.',
  },
  create: { id: 'emojiPackSettings.create', defaultMessage: 'Create emoji pack' },
  fallbackName: { id: 'emojiPackSettings.fallbackName', defaultMessage: 'Emoji pack' },
  noEmojis: { id: 'emojiPackSettings.noEmojis', defaultMessage: 'This pack has no emojis.' },
  detailsFailed: { id: 'emojiPackSettings.detailsFailed', defaultMessage: "Pack details couldn't be loaded." },
  edit: { id: 'emojiPackSettings.edit', defaultMessage: 'Edit {name}' },
  removeOwn: { id: 'emojiPackSettings.removeOwn', defaultMessage: 'Remove {name} from your emojis' },
  remove: { id: 'emojiPackSettings.remove', defaultMessage: 'Remove {name}' },
  removed: { id: 'emojiPackSettings.removed', defaultMessage: 'Emoji pack removed' },
  removeFailed: { id: 'emojiPackSettings.removeFailed', defaultMessage: "Couldn't remove pack" },
  publishFailed: { id: 'emojiPackSettings.publishFailed', defaultMessage: 'Publishing failed.' },
});

const MAX_SHOWN_EMOJIS = 8;

const EmojiPackDialog = lazyPart(
  'elsewhere',
  async () => (await import('#src/personal/emoji/packs/emoji-pack-dialog.tsx')).EmojiPackDialog,
);

/** The emoji packs that the account has created, and those of others that it uses. */
export function EmojiPackSettings() {
  const { formatMessage } = useAppIntl();
  const pubkey = useCurrentUser().user?.pubkey;
  const list = useEmojiList();
  const { data: own = [], isLoading } = usePublishedEmojiPacks();
  const [making, setMaking] = useState<{ readonly editing?: Rumor | undefined }>();
  const closeDialog = () => setMaking(undefined);
  const listed = list.data?.packs ?? [];
  const added = listed.filter(({ coord }) => parseAddressCoordinate(coord)?.pubkey !== pubkey);
  const isListed = ({ coord }: EmojiPack) => listed.some((pack) => pack.coord === coord);

  const isWaiting = list.isLoading || isLoading;
  return (
    <>
      {isWaiting && (
        <SettingsSection>
          <SettingsRow>
            <Spinner className="size-4" />
            <span role="status">{formatMessage(MESSAGES.loading)}</span>
          </SettingsRow>
        </SettingsSection>
      )}
      {!isWaiting && own.length > 0 && (
        <SettingsSection title={<CountedTitle title={formatMessage(MESSAGES.published)} count={own.length} />}>
          {own.map((pack) => (
            <EmojiPackRow
              key={pack.coord}
              pack={pack}
              removable={isListed(pack)}
              onEdit={() => setMaking({ editing: pack.event })}
            />
          ))}
        </SettingsSection>
      )}
      {!isWaiting && added.length > 0 && (
        <SettingsSection title={<CountedTitle title={formatMessage(MESSAGES.added)} count={added.length} />}>
          {added.map((pack) => (
            <EmojiPackRow key={pack.coord} pack={pack} removable />
          ))}
        </SettingsSection>
      )}
      {!isWaiting && (list.isError || (own.length === 0 && added.length === 0)) && (
        <SettingsSection>
          <SettingsRow>
            <EmptyState icon={list.isError ? <CloudOff /> : <Smile />}>
              {formatMessage(list.isError ? MESSAGES.readError : MESSAGES.empty)}
            </EmptyState>
          </SettingsRow>
        </SettingsSection>
      )}
      <SettingsSection id="emojis" bare footer={formatMessage(MESSAGES.footer)}>
        <Button icon={<Plus />} className="w-full" {...wayTo(EmojiPackDialog)} onClick={() => setMaking({})}>
          {formatMessage(MESSAGES.create)}
        </Button>
      </SettingsSection>
      {making && (
        <AskedPart onFailure={closeDialog}>
          <EmojiPackDialog {...making} onClose={closeDialog} />
        </AskedPart>
      )}
    </>
  );
}

const CountedTitle = ({ title, count }: { readonly title: string; readonly count: number }) => (
  <>
    {title} <span className="num">{count}</span>
  </>
);

interface EmojiPackRowProps {
  readonly pack: EmojiPack;
  /** Whether it is in the account's list. */
  readonly removable: boolean;
  /** Only for the account's own packs. */
  readonly onEdit?: () => void;
}

function EmojiPackRow({ pack: { coord, event }, removable, onEdit }: EmojiPackRowProps) {
  const { formatMessage } = useAppIntl();
  const { mutate, isPending } = useChangeEmojiList();
  const name = event
    ? emojiPackTitle(event)
    : parseAddressCoordinate(coord)?.identifier || formatMessage(MESSAGES.fallbackName);
  const emojis = event ? emojiPackEmojis(event) : [];
  const remove = () =>
    mutate(
      { type: 'remove', coord },
      {
        onSuccess: () => toast({ title: formatMessage(MESSAGES.removed), description: name }),
        onError: ({ message }) =>
          toast({
            variant: 'destructive',
            title: formatMessage(MESSAGES.removeFailed),
            description: message || formatMessage(MESSAGES.publishFailed),
          }),
      },
    );
  return (
    <SettingsRow>
      <FallbackImage
        src={event && emojiPackImage(event)}
        alt=""
        className="size-8 flex-none rounded-sm object-cover"
        fallback={<Smile aria-hidden className="size-8 flex-none rounded-sm bg-wash-2 p-1.5 text-muted-foreground" />}
      />
      <div className="min-w-0 flex-1">
        <p className="truncate font-medium">{name}</p>
        {emojis.length > 0 ? (
          <p className="flex items-center gap-1 text-xs text-muted-foreground">
            {emojis.slice(0, MAX_SHOWN_EMOJIS).map(({ shortcode, url }) => (
              <CustomEmojiImage key={shortcode} name={shortcode} url={url} className="size-4.5 object-contain" />
            ))}
            {emojis.length > MAX_SHOWN_EMOJIS && `+${emojis.length - MAX_SHOWN_EMOJIS}`}
          </p>
        ) : event ? (
          <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.noEmojis)}</p>
        ) : (
          <ErrorLine>{formatMessage(MESSAGES.detailsFailed)}</ErrorLine>
        )}
      </div>
      {onEdit && (
        <IconButton label={formatMessage(MESSAGES.edit, { name })} disabled={!event} onClick={onEdit}>
          <Pencil />
        </IconButton>
      )}
      {removable && (
        <IconButton
          label={formatMessage(onEdit ? MESSAGES.removeOwn : MESSAGES.remove, { name })}
          disabled={isPending}
          onClick={remove}
        >
          {isPending ? <Spinner className="size-4" /> : <X />}
        </IconButton>
      )}
    </SettingsRow>
  );
}
