'use no memo';

import { ImageOff } from 'lucide-react';
import type { MouseEvent, PointerEvent } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useMediaHoldMode, useTrustMediaHost } from '#src/media/hold/use-media-hold.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';

const MESSAGES = messageDescriptorMap({
  blocked: {
    id: 'heldMedia.blocked',
    defaultMessage:
      '{kind, select, video {Video from someone you blocked} audio {Audio from someone you blocked} other {{count, plural, one {Image from someone you blocked} other {# images from someone you blocked}}}}',
  },
  onHost: {
    id: 'heldMedia.onHost',
    defaultMessage:
      '{kind, select, video {Video on {host}} audio {Audio on {host}} other {{count, plural, one {Image on {host}} other {# images on {host}}}}}',
  },
  notLoaded: {
    id: 'heldMedia.notLoaded',
    defaultMessage:
      '{kind, select, video {Video not loaded} audio {Audio not loaded} other {{count, plural, one {Image not loaded} other {# images not loaded}}}}',
  },
  notLoadedDetail: { id: 'heldMedia.notLoadedDetail', defaultMessage: 'You load community media yourself.' },
  newMember: {
    id: 'heldMedia.newMember',
    defaultMessage:
      '{kind, select, video {Video from a new member} audio {Audio from a new member} other {{count, plural, one {Image from a new member} other {# images from a new member}}}}',
  },
  newMemberDetail: {
    id: 'heldMedia.newMemberDetail',
    defaultMessage: "Loads on its own once they've been around a day.",
  },
  alwaysLoad: { id: 'heldMedia.alwaysLoad', defaultMessage: 'Always load from {host}' },
  load: { id: 'heldMedia.load', defaultMessage: 'Load' },
  loadPreviews: { id: 'heldMedia.loadPreviews', defaultMessage: 'Load previews' },
});

export interface HeldMediaPlaceholderProps {
  readonly kind: 'image' | 'audio' | 'video' | 'gif';
  readonly count?: number;
  /** Set if the media is held back because of its host. */
  readonly host?: string | undefined;
  /** The user has blocked the sender. */
  readonly blocked: boolean;
  readonly onLoad: () => void;
}

/** A placeholder for media that loads only on request. It shows the reason. */
export function HeldMediaPlaceholder({ kind, count = 1, host, blocked, onLoad }: HeldMediaPlaceholderProps) {
  const { formatMessage } = useAppIntl();
  const mode = useMediaHoldMode();
  const trustHost = useTrustMediaHost();
  const reason = blocked
    ? 'blocked'
    : host
      ? 'onHost'
      : mode === 'never' || mode === 'strangers'
        ? 'notLoaded'
        : 'newMember';
  const detail = {
    blocked: undefined,
    onHost: undefined,
    notLoaded: mode === 'never' ? 'notLoadedDetail' : undefined,
    newMember: 'newMemberDetail',
  } as const;
  const detailText = detail[reason];
  return (
    <span className="my-1 flex w-fit max-w-full items-center gap-3 rounded-lg border border-line bg-wash py-2 ps-3 pe-2 text-sm">
      <ImageOff aria-hidden className="text-muted-foreground" />
      <span className="grid min-w-0 justify-items-start">
        {formatMessage(MESSAGES[reason], { kind, count: Math.max(1, count), host })}
        {detailText && <span className="text-xs text-muted-foreground">{formatMessage(MESSAGES[detailText])}</span>}
        {reason === 'onHost' && host && trustHost && (
          <button
            type="button"
            className="text-start text-xs text-muted-foreground underline underline-offset-2 hover:text-foreground touch:-my-2 touch:py-2"
            onPointerDown={keepPress}
            onClick={(event) => {
              keepPress(event);
              trustHost(host);
            }}
          >
            {formatMessage(MESSAGES.alwaysLoad, { host })}
          </button>
        )}
      </span>
      <Button
        size="small"
        onPointerDown={keepPress}
        onClick={(event) => {
          keepPress(event);
          onLoad();
        }}
      >
        {formatMessage(MESSAGES.load)}
      </Button>
    </span>
  );
}

/** Shown below a message whose link previews are held back together with its author's media. */
export function LoadPreviewsButton({ onLoad }: Pick<HeldMediaPlaceholderProps, 'onLoad'>) {
  const { formatMessage } = useAppIntl();
  return (
    <Button
      size="small"
      variant="ghost"
      className="-ms-2.5 touch:-ms-3.5"
      onPointerDown={keepPress}
      onClick={(event) => {
        keepPress(event);
        onLoad();
      }}
    >
      <ImageOff aria-hidden />
      {formatMessage(MESSAGES.loadPreviews)}
    </Button>
  );
}

/** Keeps the press from reaching the message. */
const keepPress = (event: MouseEvent | PointerEvent): void => event.stopPropagation();
