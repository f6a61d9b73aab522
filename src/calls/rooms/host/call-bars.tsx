// The bars of a call, including those shown before there is a room.
import type { ReactNode } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';

/** `wideBar` is shown in the lists of conversations, `bar` at the bottom of narrow screens. */
export type PlaceBar = (bar: ReactNode, wideBar?: ReactNode, hideWhenDocked?: boolean) => ReactNode;
export type PlaceStage = (stage: ReactNode) => ReactNode;

/** The props that all kinds of rooms share. */
export interface RoomProps {
  readonly onLeave: () => void;
  readonly placeBar: PlaceBar;
  readonly placeStage: PlaceStage;
  readonly stageOpen: boolean;
}

const MESSAGES = messageDescriptorMap({
  joinFailed: { id: 'persistentVoiceRoom.joinFailed', defaultMessage: 'Could not join voice.' },
  joinFailedDetail: {
    id: 'persistentVoiceRoom.joinFailedDetail',
    defaultMessage: 'Could not join voice: {detail}',
  },
});

const BAR = 'flex items-center gap-2 text-sm';

export function CallProgressBar({ placeBar, label }: { readonly placeBar: PlaceBar; readonly label: string }) {
  return placeBar(
    <div role="status" className={BAR}>
      <Spinner className="size-4 flex-none" />
      <span className="min-w-0 truncate">{label}</span>
    </div>,
  );
}

interface CallErrorBarProps {
  readonly placeBar: PlaceBar;
  readonly error: unknown;
  readonly onLeave: () => void;
}

export function CallErrorBar({ placeBar, error, onLeave }: CallErrorBarProps) {
  const { formatMessage } = useAppIntl();
  return placeBar(
    <div role="alert" className={BAR}>
      <span className="min-w-0 flex-1 wrap-anywhere">
        {error instanceof Error
          ? formatMessage(MESSAGES.joinFailedDetail, { detail: error.message })
          : formatMessage(MESSAGES.joinFailed)}
      </span>
      <Button variant="outline" size="small" onClick={onLeave}>
        {formatMessage(COMMON_MESSAGES.back)}
      </Button>
    </div>,
  );
}

interface ChannelCallLabelProps {
  /** The name of the channel's community or server. */
  readonly host: string;
  readonly channel: string;
  readonly onFocus: () => void;
}

/** Opens the call's channel. */
export const ChannelCallLabel = ({ host, channel, onFocus }: ChannelCallLabelProps) => (
  <button type="button" onClick={onFocus} className="flex max-w-full min-w-0 items-baseline gap-1 text-start">
    <span className="shrink-9999 truncate text-muted-foreground">{host}</span>
    <span className="truncate font-medium">#{channel}</span>
  </button>
);
