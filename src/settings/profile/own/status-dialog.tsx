import { MessageCircleHeart, Smile } from 'lucide-react';
import { useId, useRef, useState, type FormEvent } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useSetUserStatus, useUserStatus } from '#src/core/profiles/use-user-status.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useCustomEmojis } from '#src/personal/emoji/custom-emojis.ts';
import { EmojiPicker } from '#src/personal/emoji/picker/lazy-emoji-picker.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ChromeDialogContent, ChromeDialogFooter, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { PopoverButton } from '#src/shell/ui/overlays/popover-on-demand.tsx';
import { Textarea } from '#src/shell/ui/inputs/input.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { EmojiShortcodeAutocomplete } from '#src/chat/composer/complete/emoji-shortcode-autocomplete.tsx';
import { useTextInsertion } from '#src/chat/composer/complete/use-text-insertion.ts';
import { emojiTagsForText } from '#src/chat/composer/message-tags.ts';
import type { OwnDialogProps } from './profile-share-dialog.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'statusDialog.title', defaultMessage: 'Set a status' },
  heading: { id: 'statusDialog.heading', defaultMessage: 'set a status' },
  intro: {
    id: 'statusDialog.intro',
    defaultMessage: 'A short message shown next to your name. Visible to everyone. Clear it any time.',
  },
  whatsHappening: { id: 'statusDialog.whatsHappening', defaultMessage: "What's happening?" },
  placeholder: { id: 'statusDialog.placeholder', defaultMessage: 'e.g. 🎧 Heads down or :shortcode:' },
  addEmoji: { id: 'statusDialog.addEmoji', defaultMessage: 'Add emoji' },
  clearStatus: { id: 'statusDialog.clearStatus', defaultMessage: 'Clear status' },
  updated: { id: 'statusDialog.statusUpdated', defaultMessage: 'Status updated' },
  cleared: { id: 'statusDialog.statusCleared', defaultMessage: 'Status cleared' },
  updateFailed: { id: 'statusDialog.updateFailed', defaultMessage: 'Couldn’t update status' },
  pleaseTryAgain: { id: 'statusDialog.pleaseTryAgain', defaultMessage: 'Please try again.' },
});
const PRESETS = messageDescriptorMap({
  available: { id: 'statusDialog.preset.available', defaultMessage: 'Available' },
  focusing: { id: 'statusDialog.preset.focusing', defaultMessage: 'Focusing' },
  away: { id: 'statusDialog.preset.away', defaultMessage: 'Away' },
  sleeping: { id: 'statusDialog.preset.sleeping', defaultMessage: 'Sleeping' },
  atLunch: { id: 'statusDialog.preset.atLunch', defaultMessage: 'At lunch' },
});

const STATUS_MAX_LENGTH = 140;

export function StatusDialog({ open, onOpenChange }: OwnDialogProps) {
  const { formatMessage } = useAppIntl();
  const current = useUserStatus(useCurrentUser().user?.pubkey).data?.status?.content ?? '';
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <ChromeDialogContent
        title={formatMessage(MESSAGES.title)}
        onInteractOutside={(event) => {
          // The list of emoji suggestions is outside of the dialog but belongs to the field.
          if ((event.target as Element).closest('[data-autocomplete-dropdown]')) event.preventDefault();
        }}
      >
        <ChromeDialogHeader
          icon={<MessageCircleHeart />}
          title={formatMessage(MESSAGES.heading)}
          description={formatMessage(MESSAGES.intro)}
        />
        <StatusForm key={current} current={current} onDone={() => onOpenChange(false)} />
      </ChromeDialogContent>
    </Dialog>
  );
}

interface StatusFormProps {
  readonly current: string;
  readonly onDone: () => void;
}

function StatusForm({ current, onDone }: StatusFormProps) {
  const { formatMessage } = useAppIntl();
  const { emojis } = useCustomEmojis();
  const { mutateAsync: setStatus, isPending } = useSetUserStatus();
  const field = useRef<HTMLTextAreaElement>(null);
  const fieldId = useId();
  const [text, setText] = useState(current);
  /** A status is a single line. */
  const write = (next: string) => setText(next.replaceAll('\n', ' ').slice(0, STATUS_MAX_LENGTH));
  const { insertAtCursor, insertEmoji } = useTextInsertion(field, text, write);

  const save = async (content: string) => {
    try {
      await setStatus({ content, emojiTags: emojiTagsForText(content, emojis) });
      toast({ title: formatMessage(content.trim() ? MESSAGES.updated : MESSAGES.cleared) });
      onDone();
    } catch (error) {
      toast({
        variant: 'destructive',
        title: formatMessage(MESSAGES.updateFailed),
        description: (error instanceof Error && error.message) || formatMessage(MESSAGES.pleaseTryAgain),
      });
    }
  };
  const onSubmit = (event: FormEvent) => {
    event.preventDefault();
    if (!isPending) void save(text);
  };
  return (
    <form className="grid gap-4" onSubmit={onSubmit}>
      <div className="grid gap-1.5">
        <label htmlFor={fieldId} className="font-medium">
          {formatMessage(MESSAGES.whatsHappening)}
        </label>
        <div className="flex gap-1">
          <Textarea
            ref={field}
            id={fieldId}
            rows={1}
            value={text}
            // oxlint-disable-next-line jsx-a11y/no-autofocus
            autoFocus
            placeholder={formatMessage(MESSAGES.placeholder)}
            className="field-sizing-content h-auto! min-h-10! flex-1 resize-none"
            onChange={(event) => write(event.currentTarget.value)}
            onKeyDown={(event) => {
              if (event.key !== 'Enter' || event.defaultPrevented || event.nativeEvent.isComposing) return;
              event.preventDefault();
              event.currentTarget.form?.requestSubmit();
            }}
          />
          <PopoverButton
            className="icon-btn"
            aria-label={formatMessage(MESSAGES.addEmoji)}
            data-tip={formatMessage(MESSAGES.addEmoji)}
            card={{
              modal: true,
              side: 'top',
              align: 'end',
              sideOffset: 8,
              'aria-label': formatMessage(MESSAGES.addEmoji),
              className: 'h-[min(360px,55dvh)] w-[min(20rem,90vw)] p-0',
              children: (
                <EmojiPicker
                  customEmojis={emojis}
                  onSelect={(picked) => insertEmoji(picked.type === 'custom' ? `:${picked.shortcode}:` : picked.emoji)}
                />
              ),
            }}
          >
            <Smile />
          </PopoverButton>
        </div>
        <EmojiShortcodeAutocomplete textareaRef={field} content={text} onInsertEmoji={insertAtCursor} />
      </div>
      <div className="flex flex-wrap gap-2">
        {Object.values(PRESETS).map((preset) => (
          <Button key={preset.id} size="small" onClick={() => write(formatMessage(preset))}>
            {formatMessage(preset)}
          </Button>
        ))}
      </div>
      {current && (
        <Button variant="ghost" disabled={isPending} onClick={() => void save('')}>
          {formatMessage(MESSAGES.clearStatus)}
        </Button>
      )}
      <ChromeDialogFooter>
        <Button variant="ghost" onClick={onDone}>
          {formatMessage(COMMON_MESSAGES.cancel)}
        </Button>
        <Button type="submit" variant="primary" busy={isPending}>
          {formatMessage(isPending ? COMMON_MESSAGES.saving : COMMON_MESSAGES.save)}
        </Button>
      </ChromeDialogFooter>
    </form>
  );
}
