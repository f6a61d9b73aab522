import { X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useFrequentReactions } from '#src/personal/reactions/frequent-reactions.ts';
import { buildQuickReactions, type QuickReactionSlot } from '#src/personal/reactions/quick-reactions.ts';
import { useSortable } from '#src/shell/gestures/use-sortable.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { Popover, PopoverContent, PopoverTrigger } from '#src/shell/ui/overlays/popover.tsx';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { EmojiGlyph } from '#src/chat/timeline/message/reactions/emoji-glyph.tsx';
import type { QuickReaction } from '#src/chat/timeline/message/reactions/quick-reaction-tags.ts';
import { PICKER_BOX, ReactionPicker } from '#src/chat/timeline/message/reactions/reaction-picker.tsx';
import {
  useQuickReactionList,
  useSaveQuickReactionList,
} from '#src/chat/timeline/message/reactions/use-quick-reaction-list.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'quickReactionsSettings.title', defaultMessage: 'Quick reactions' },
  description: {
    id: 'quickReactionsSettings.description',
    defaultMessage: 'The reactions offered on a message. Choose one to swap it, or drag to reorder.',
  },
  reset: { id: 'quickReactionsSettings.reset', defaultMessage: 'Reset' },
  fadedHint: {
    id: 'quickReactionsSettings.fadedHint',
    defaultMessage: 'Faded reactions fill in from the ones you use most, and change as you react.',
  },
  change: { id: 'quickReactionsSettings.change', defaultMessage: 'Change quick reaction {position}' },
  changeFrequent: {
    id: 'quickReactionsSettings.changeFrequent',
    defaultMessage: 'Change quick reaction {position}, filled in from your most used',
  },
  remove: { id: 'quickReactionsSettings.remove', defaultMessage: 'Remove quick reaction {position}' },
  saveFailed: { id: 'quickReactionsSettings.saveFailed', defaultMessage: "Couldn't save quick reactions" },
  publishFailed: { id: 'quickReactionsSettings.publishFailed', defaultMessage: 'Publishing failed.' },
});

const SLOTS = 6;
type Slot = QuickReactionSlot<QuickReaction>;

/** The reactions that are offered first for a message. Changing one pins all that are shown. */
export function QuickReactionsSettings() {
  const { formatMessage } = useAppIntl();
  const pubkey = useCurrentUser().user?.pubkey;
  const { event, isFetched, reactions } = useQuickReactionList();
  const frequent = useFrequentReactions(pubkey);
  const { isPending, mutate, variables } = useSaveQuickReactionList();
  const pinned = isPending && variables ? variables.reactions : reactions;
  const slots = buildQuickReactions(frequent, pinned, SLOTS);
  const isDisabled = !isFetched || isPending;

  const row = useRef<HTMLDivElement>(null);
  /** The position of the focused button before it was replaced. */
  const leftAt = useRef<number>(undefined);
  useEffect(() => {
    if (leftAt.current === undefined || document.activeElement !== document.body) return;
    row.current?.children[leftAt.current]?.querySelector('button')?.focus({ preventScroll: true });
    leftAt.current = undefined;
  });

  const save = (next: readonly QuickReaction[], at?: number) => {
    if (isDisabled) return;
    leftAt.current = at;
    mutate(
      { reactions: next, basis: event?.id ?? null },
      {
        onError: (error) =>
          toast({
            variant: 'destructive',
            title: formatMessage(MESSAGES.saveFailed),
            description: error.message || formatMessage(MESSAGES.publishFailed),
          }),
      },
    );
  };
  const swap = (index: number, picked: QuickReaction) =>
    save(
      slots.flatMap((slot, at) => (at === index ? { ...picked, pinned: true } : slot.key === picked.key ? [] : slot)),
      index,
    );
  const { dragged, itemProps } = useSortable(slots, (next) => save(next), isDisabled);
  return (
    <SettingsSection id="quick-reactions">
      <SettingsRow label={formatMessage(MESSAGES.title)} description={formatMessage(MESSAGES.description)}>
        {pinned.length > 0 && (
          <Button size="small" disabled={isDisabled} onClick={() => save([])}>
            {formatMessage(MESSAGES.reset)}
          </Button>
        )}
      </SettingsRow>
      <SettingsRow>
        <div className="grid gap-3">
          <div ref={row} className="flex flex-wrap gap-2">
            {slots.map((slot, index) => (
              <div
                key={slot.key}
                {...itemProps(index)}
                className={cn(
                  'group relative rounded-full',
                  dragged === index && 'scale-110 cursor-grabbing shadow-lg',
                )}
              >
                <SlotButton
                  position={index + 1}
                  slot={slot}
                  isDisabled={!isFetched}
                  isSaving={isPending}
                  onPick={(picked) => swap(index, picked)}
                />
                {slot.pinned && dragged !== index && (
                  <button
                    type="button"
                    aria-label={formatMessage(MESSAGES.remove, { position: index + 1 })}
                    aria-disabled={isPending}
                    disabled={!isFetched}
                    className="absolute -end-1 -top-1 grid size-5 place-items-center rounded-full border border-line bg-card pointer-fine:not-focus-visible:not-group-hover:opacity-0"
                    onPointerDown={(press) => press.stopPropagation()}
                    onClick={() =>
                      save(
                        pinned.filter(({ key }) => key !== slot.key),
                        index,
                      )
                    }
                  >
                    <X aria-hidden className="size-3 stroke-2" />
                  </button>
                )}
              </div>
            ))}
          </div>
          {slots.some((slot) => !slot.pinned) && (
            <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.fadedHint)}</p>
          )}
        </div>
      </SettingsRow>
    </SettingsSection>
  );
}

interface SlotButtonProps {
  /** Starts at 1. */
  readonly position: number;
  readonly slot: Slot;
  readonly isDisabled: boolean;
  /** The button can't be pressed then, but keeps the focus. */
  readonly isSaving: boolean;
  readonly onPick: (reaction: QuickReaction) => void;
}

function SlotButton({ position, slot, isDisabled, isSaving, onPick }: SlotButtonProps) {
  const { formatMessage } = useAppIntl();
  const [isPicking, setIsPicking] = useState(false);
  const label = formatMessage(slot.pinned ? MESSAGES.change : MESSAGES.changeFrequent, { position });
  return (
    <Popover open={isPicking} onOpenChange={(isOpen) => setIsPicking(isOpen && !isSaving)}>
      <PopoverTrigger asChild>
        <button
          type="button"
          aria-label={label}
          aria-disabled={isSaving}
          disabled={isDisabled}
          className="grid size-11 place-items-center rounded-full bg-muted text-xl hover:bg-accent"
        >
          <EmojiGlyph
            emojiKey={slot.key}
            url={slot.url}
            className={cn('max-w-7 truncate', !slot.pinned && 'opacity-40')}
          />
        </button>
      </PopoverTrigger>
      <PopoverContent aria-label={label} className={PICKER_BOX}>
        <ReactionPicker
          countUsage={false}
          onPick={(key, url) => {
            setIsPicking(false);
            onPick(url ? { key, url } : { key });
          }}
        />
      </PopoverContent>
    </Popover>
  );
}
