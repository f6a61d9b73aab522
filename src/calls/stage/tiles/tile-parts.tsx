// Controls over the videos of a call. They are white on black in all themes, because videos don't follow the theme.
import { Hand, Maximize2, Minimize2 } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { useVoiceActivity } from '../../context.ts';

const MESSAGES = messageDescriptorMap({
  exitFocus: { id: 'callStage.exitFocus', defaultMessage: 'Exit focus' },
  focusTile: { id: 'callStage.focusTile', defaultMessage: 'Focus this tile' },
  handRaised: { id: 'callStage.handRaised', defaultMessage: 'Hand raised' },
});

const ON_PICTURE = 'bg-black/60 text-white';

/** Appears on hover and on keyboard focus, and is always visible on touch screens. */
export const TileButton = ({ className, ...props }: ComponentProps<typeof IconButton>) => (
  <IconButton
    className={cn(
      ON_PICTURE,
      'opacity-0 transition-opacity group-hover/tile:opacity-100 hover:bg-black/80! hover:text-white! focus-visible:opacity-100 data-[state=open]:opacity-100 touch:opacity-100 group-data-resting/theater:pointer-events-none group-data-resting/theater:opacity-0!',
      // Looks small beside the video, but has a larger touch target.
      'touch:size-8! touch:after:absolute touch:after:-inset-1.5',
      className,
    )}
    {...props}
  />
);

export interface FocusToggleButtonProps {
  readonly focused: boolean;
  readonly onClick: () => void;
}

export function FocusToggleButton({ focused, onClick }: FocusToggleButtonProps) {
  const { formatMessage } = useAppIntl();
  return (
    <TileButton label={formatMessage(focused ? MESSAGES.exitFocus : MESSAGES.focusTile)} onClick={onClick}>
      {focused ? <Minimize2 /> : <Maximize2 />}
    </TileButton>
  );
}

export function RaisedHandBadge({ person }: { readonly person: Pubkey | undefined }) {
  const { formatMessage } = useAppIntl();
  const { raisedHands } = useVoiceActivity();
  return (
    person &&
    raisedHands.has(person) && (
      <span
        role="img"
        aria-label={formatMessage(MESSAGES.handRaised)}
        data-tip={formatMessage(MESSAGES.handRaised)}
        className="grid size-6 place-items-center rounded-full bg-warning text-warning-foreground"
      >
        <Hand className="size-3.5! stroke-2" />
      </span>
    )
  );
}

export const NAMEPLATE = cn(
  ON_PICTURE,
  'flex h-6 max-w-full min-w-0 items-center gap-1 rounded-sm px-1.5 text-xs font-medium',
);

export const TileCorner = ({ at, children }: { readonly at: keyof typeof CORNERS; readonly children: ReactNode }) => (
  <div
    className={cn(
      'absolute top-[calc(0.5rem+var(--header-room,0px))] flex items-center gap-1 transition-[top] [@container(max-height:8rem)]:top-0',
      CORNERS[at],
    )}
  >
    {children}
  </div>
);

const CORNERS = {
  left: 'left-2 [@container(max-height:8rem)]:left-0',
  right: 'right-2 [@container(max-height:8rem)]:right-0',
};

/** The lower edge of a tile: the name, and further elements at the other end. */
export const TileFoot = ({ children }: { readonly children: ReactNode }) => (
  <div className="pointer-events-none absolute inset-x-2 bottom-[calc(0.5rem+var(--controls-room,0px))] flex items-center justify-between gap-1 transition-[bottom] *:pointer-events-auto [@container(max-height:8rem)]:inset-x-0 [@container(max-height:8rem)]:bottom-0">
    {children}
  </div>
);
