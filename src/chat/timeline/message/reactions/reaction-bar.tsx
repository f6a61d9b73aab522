'use no memo';

import { useContext, useRef, useState, type MouseEvent, type ReactNode, type SyntheticEvent } from 'react';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { MediaHoldContext } from '#src/media/hold/media-hold.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import type { ReactionIntent, ReactionTally } from '#src/chat/timeline/fold/types.ts';
import { EmojiGlyph } from './emoji-glyph.tsx';
import { reactionImageOf, type ReactionImage } from './reaction-image.ts';
import { useReactHandler } from './use-react-handler.ts';

const ReactionPopover = lazyPart('page', async () => (await import('./reaction-popover.tsx')).ReactionPopover);

const PILL_LABEL = {
  id: 'reactionBar.pillLabel',
  defaultMessage: '{emoji}, {count, plural, one {# reaction} other {# reactions}}',
};

interface ReactingProps {
  readonly canReact: boolean;
  readonly onReact: (choice: ReactionIntent) => void;
}

export interface ReactionBarProps extends ReactingProps {
  readonly tallies: readonly ReactionTally[];
  readonly leading?: ReactNode;
}

/** The most frequent reactions come first. The limit is needed because one person could add thousands. */
const MAX_PILLS = 60;

/** The reactions to a message, one pill for each emoji. */
export function ReactionBar({ tallies, leading, ...reacting }: ReactionBarProps) {
  if (tallies.length === 0 && !leading) return null;
  return (
    <div className="mt-1 mb-0.5 flex flex-wrap gap-1">
      {leading}
      {tallies.slice(0, MAX_PILLS).map((tally) => (
        <ReactionPill key={tally.key} tally={tally} {...reacting} />
      ))}
    </div>
  );
}

export interface ReactionPillProps extends ReactingProps {
  readonly tally: ReactionTally;
}

function ReactionPill({ tally, canReact, onReact }: ReactionPillProps) {
  const { formatMessage } = useAppIntl();
  const image = useReactionImage(tally);
  const react = useReactHandler(onReact, [tally]);
  const pill = useRef<HTMLButtonElement>(null);
  const [call, setCall] = useState<Event>();
  const { key, count, mine } = tally;
  const label = formatMessage(PILL_LABEL, { emoji: key, count });
  const callPopover = ({ nativeEvent }: SyntheticEvent) => setCall(call ?? nativeEvent);
  return (
    <>
      {/* Placed before the pill, so that it unmounts first and can still check whether the pill has the focus. */}
      {call && (
        <SeldomPart>
          <ReactionPopover pill={pill} label={label} call={call} tally={tally} image={image} />
        </SeldomPart>
      )}
      <button
        ref={pill}
        type="button"
        aria-pressed={mine}
        aria-label={label}
        onPointerEnter={(event) => {
          // A touch triggers `pointerenter` before `pointerdown`, and only the latter starts the timing of a long
          // press.
          if (event.pointerType !== 'touch') callPopover(event);
        }}
        onFocus={callPopover}
        onPointerDown={(event) => {
          // Keeps the press from starting the message's own long press.
          if (event.pointerType === 'touch') event.stopPropagation();
          callPopover(event);
        }}
        onClick={() => canReact && react(key, image.url)}
        onContextMenu={keepSystemMenuAway}
        className={cn(
          'flex h-6.5 items-center gap-1.5 rounded-full px-2 text-sm font-medium select-none [-webkit-touch-callout:none] touch:h-8 touch:px-2.5',
          mine
            ? 'bg-primary/12 shadow-[inset_0_0_0_1.5px_var(--focus)]'
            : 'bg-wash-2 text-muted-foreground hover:bg-wash-3',
        )}
      >
        <EmojiGlyph emojiKey={key} url={image.url} className="inline-block h-[1.3em] max-w-16 truncate" />
        <span className="num">{count}</span>
      </button>
    </>
  );
}

/**
 * On touch screens a long press opens the card instead of the system's menu; a right click still opens the message's
 * menu.
 */
function keepSystemMenuAway(event: MouseEvent): void {
  if ((event.nativeEvent as PointerEvent).pointerType === 'touch') event.preventDefault();
}

function useReactionImage(tally: ReactionTally): ReactionImage {
  const hold = useContext(MediaHoldContext);
  const { mutedPubkeys } = useContext(MuteListContext);
  const isHeld = (pubkey: string, url: string) =>
    mutedPubkeys.has(pubkey) || !!hold?.media(pubkey) || !!hold?.host(pubkey, url);
  return reactionImageOf(tally, hold && isHeld);
}
