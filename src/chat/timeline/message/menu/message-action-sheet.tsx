'use no memo';

import { Braces, ChevronDown, Shield, SmilePlus, type LucideIcon } from 'lucide-react';
import { useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Drawer, DrawerContent } from '#src/shell/ui/overlays/drawer.tsx';
import { menuRowClass } from '#src/shell/ui/menus/menu-look.ts';
import { showWhole } from '#src/shell/ui/focus/show-whole.ts';
import { useOpeningGuard } from '#src/shell/ui/overlays/use-opening-guard.ts';
import type { MessageReactions } from '#src/chat/timeline/fold/types.ts';
import { useFirstActions } from '../../panels/moderation/use-first-actions.ts';
import { EmojiGlyph } from '../reactions/emoji-glyph.tsx';
import { ReactionPicker } from '../reactions/reaction-picker.tsx';
import { useQuickReactions } from '../reactions/use-quick-reactions.ts';
import { useReactHandler } from '../reactions/use-react-handler.ts';
import type { MessageAction } from '../types.ts';
import { ADVANCED } from './action-menu-items.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'messageActionSheet.title', defaultMessage: 'Message actions' },
  removeReaction: { id: 'messageActionSheet.removeReaction', defaultMessage: 'Remove {emoji} reaction' },
  reactWith: { id: 'messageActionSheet.reactWith', defaultMessage: 'React with {emoji}' },
  addReaction: { id: 'messageActionSheet.addReaction', defaultMessage: 'Add reaction' },
  moderation: { id: 'messageActionSheet.moderation', defaultMessage: 'Moderation' },
});

const SLOTS = 6;

export interface MessageActionSheetProps {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
  readonly actions: readonly MessageAction[];
  readonly reactions?: MessageReactions | undefined;
  readonly canReact: boolean;
}

/** The sheet that a long press on a message opens. */
export function MessageActionSheet({ open, onOpenChange, ...content }: MessageActionSheetProps) {
  const { formatMessage } = useAppIntl();
  const isOpening = useOpeningGuard(open);
  const guard = (event: Event) => isOpening() && event.preventDefault();
  return (
    <Drawer open={open} onOpenChange={onOpenChange}>
      <DrawerContent
        title={formatMessage(MESSAGES.title)}
        className="max-h-[85dvh]"
        onPointerDownOutside={guard}
        onInteractOutside={guard}
      >
        <SheetContent {...content} onDone={() => onOpenChange(false)} />
      </DrawerContent>
    </Drawer>
  );
}

interface SheetContentProps extends Omit<MessageActionSheetProps, 'open' | 'onOpenChange'> {
  readonly onDone: () => void;
}

/** Mounted only while the sheet is open, so its state resets each time. */
function SheetContent({ actions, canReact, onDone, ...message }: SheetContentProps) {
  const { formatMessage } = useAppIntl();
  // If reactions are denied meanwhile, sending one explains that. Without them, a tap would hit another action.
  const [couldReact] = useState(canReact);
  const reactions = couldReact || canReact ? message.reactions : undefined;
  const [isPicking, setIsPicking] = useState(false);
  const ordinary = useFirstActions(actions.filter(({ advanced, moderation }) => !advanced && !moderation));
  const advanced = actions.filter((action) => action.advanced);
  const moderation = actions.filter((action) => action.moderation);
  const [isModerated] = useState(moderation.length > 0);
  if (isPicking && reactions) return <SheetPicker reactions={reactions} onDone={onDone} />;
  return (
    <>
      {reactions && <SheetReactions reactions={reactions} onDone={onDone} onPick={() => setIsPicking(true)} />}
      {ordinary.map((action) => (
        <div key={action.id}>
          {action.groupStart && <Separator />}
          <MessageActionButton action={action} onDone={onDone} />
        </div>
      ))}
      {advanced.length > 0 && (
        <ActionGroup icon={Braces} label={formatMessage(ADVANCED)} actions={advanced} onDone={onDone} />
      )}
      {isModerated && (
        <>
          {ordinary.length > 0 && <Separator />}
          <ActionGroup icon={Shield} label={formatMessage(MESSAGES.moderation)} actions={moderation} onDone={onDone} />
        </>
      )}
    </>
  );
}

const Separator = () => <div aria-hidden className="menu-line" />;
const ROW = 'text-base';

export interface MessageActionButtonProps {
  readonly action: MessageAction;
  /** Closes the sheet. */
  readonly onDone: () => void;
}

function MessageActionButton({ action, onDone }: MessageActionButtonProps) {
  const { label, icon: Icon, destructive, disabled, onSelect } = action;
  const choose = () => {
    onDone();
    onSelect();
  };
  return (
    <button
      type="button"
      disabled={disabled}
      onClick={choose}
      className={cn(menuRowClass({ destructive }, ROW), 'active:bg-wash-2 disabled:opacity-50')}
    >
      {Icon && <Icon />}
      {label}
    </button>
  );
}

interface ActionGroupProps extends Pick<SheetContentProps, 'actions' | 'onDone'> {
  readonly icon: LucideIcon;
  readonly label: string;
}

function ActionGroup({ actions, icon: Icon, label, onDone }: ActionGroupProps) {
  const [isExpanded, setIsExpanded] = useState(false);
  return (
    <>
      <button
        type="button"
        aria-expanded={isExpanded}
        onClick={() => setIsExpanded(!isExpanded)}
        className={menuRowClass({}, ROW)}
      >
        <Icon aria-hidden />
        {label}
        <ChevronDown
          aria-hidden
          className={cn('ms-auto size-3.5! stroke-2 transition-transform', isExpanded && 'rotate-180')}
        />
      </button>
      {isExpanded && <GroupRows actions={actions} onDone={onDone} />}
    </>
  );
}

const GroupRows = ({ actions, onDone }: Pick<ActionGroupProps, 'actions' | 'onDone'>) => (
  <div ref={showWhole} className="ps-6">
    {useFirstActions(actions).map((action) => (
      <MessageActionButton key={action.id} action={action} onDone={onDone} />
    ))}
  </div>
);

interface SheetReactionsProps {
  readonly reactions: MessageReactions;
  readonly onDone: () => void;
  readonly onPick: () => void;
}

function SheetReactions({ reactions, onDone, onPick }: SheetReactionsProps) {
  const { formatMessage } = useAppIntl();
  const { react, slots } = useQuickReactions((choice) => reactions.react(choice), reactions.tallies, SLOTS);
  const classes = 'grid aspect-square max-w-11 min-w-0 flex-1 place-items-center rounded-full bg-wash-2 text-xl';
  return (
    <div className="flex justify-between gap-1 px-2 pt-1 pb-2">
      {slots.map(({ isMine, key, url }) => (
        <button
          key={key}
          type="button"
          aria-pressed={isMine}
          aria-label={formatMessage(isMine ? MESSAGES.removeReaction : MESSAGES.reactWith, { emoji: key })}
          className={cn(classes, isMine && 'bg-primary/12 shadow-[inset_0_0_0_1.5px_var(--focus)]')}
          onClick={() => {
            react(key, url);
            onDone();
          }}
        >
          <EmojiGlyph emojiKey={key} url={url} className="inline-block h-7 max-w-9 truncate leading-7" />
        </button>
      ))}
      <button type="button" aria-label={formatMessage(MESSAGES.addReaction)} onClick={onPick} className={classes}>
        <SmilePlus aria-hidden className="size-5 text-muted-foreground" />
      </button>
    </div>
  );
}

function SheetPicker({ reactions, onDone }: Omit<SheetReactionsProps, 'onPick'>) {
  const react = useReactHandler((choice) => reactions.react(choice), reactions.tallies);
  const pick = (key: string, url?: string) => {
    react(key, url, true);
    onDone();
  };
  return (
    <div data-vaul-no-drag="" className="h-[min(360px,55dvh)] [--popover:var(--chrome)]">
      <ReactionPicker onPick={pick} />
    </div>
  );
}
