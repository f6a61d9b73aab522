// Components for old-style messages (NIP-04): relays can see who writes to whom, and each message is decrypted
// separately.
import { LockKeyhole, LockKeyholeOpen } from 'lucide-react';
import { useEffect, useRef, type ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '#src/shell/ui/overlays/popover.tsx';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { useHasNip44Signer } from '../../inbox/use-dm17-context.ts';
import { useNip04Supported } from '../../legacy/use-nip04-supported.ts';
import { NO_ENCRYPTION } from '../no-encryption.ts';
import { MessageRow } from '#src/chat/timeline/message/row/message-row.tsx';
import type { WatchSight } from './use-in-sight.ts';

const MESSAGES = messageDescriptorMap({
  badge: { id: 'dmsPage.legacyBadge.label', defaultMessage: 'Older, less private encryption. Tap for details.' },
  badgeDetails: {
    id: 'dmsPage.legacyBadge.details',
    defaultMessage:
      'Sent with older DM encryption. It hides the message text, but not the fact that you two are talking or when. Newer messages use stronger, fully private encryption.',
  },
  tapToDecrypt: { id: 'dmsPage.placeholder.tapToDecrypt', defaultMessage: 'Encrypted message. Tap to decrypt.' },
  locked: {
    id: 'dmsPage.locked',
    defaultMessage: 'Messages are locked. Decrypt with your signer to read them.',
  },
  decryptAll: { id: 'dmsPage.decryptAll', defaultMessage: 'Decrypt all' },
  fallback: {
    id: 'dmsPage.legacyFallback.description',
    defaultMessage:
      "{name} hasn't set up private messaging yet, so we can't send them a fully-private DM. You can still message them with older encryption. It hides what you say, but not that you're talking or when.",
  },
  fallbackOfOwn: {
    id: 'dmsPage.legacyFallback.ofOwn',
    defaultMessage:
      "Your way of signing in can't send fully-private DMs. You can still message {name} with older encryption. It hides what you say, but not that you're talking or when.",
  },
  noOtherWay: {
    id: 'dmsPage.legacyFallback.noOtherWay',
    defaultMessage: "Your way of signing in can't send fully-private DMs, and there is no other way to write here.",
  },
  enable: { id: 'dmsPage.legacyFallback.enable', defaultMessage: 'Message with legacy encryption' },
});

/** Shown next to the author's name. */
export function LegacyEncryptionBadge() {
  const { formatMessage } = useAppIntl();
  return (
    <Popover>
      <PopoverTrigger
        aria-label={formatMessage(MESSAGES.badge)}
        className="flex flex-none items-center gap-1 self-center text-2xs text-muted-foreground hover:text-foreground"
      >
        <LockKeyholeOpen aria-hidden className="size-3 stroke-2" />
        NIP-04
      </PopoverTrigger>
      <PopoverContent side="top" aria-label={formatMessage(MESSAGES.badge)} className="w-72 p-3 text-sm">
        {formatMessage(MESSAGES.badgeDetails)}
      </PopoverContent>
    </Popover>
  );
}

export interface EncryptedMessagePlaceholderProps {
  readonly id: string;
  readonly pubkey: string;
  readonly createdAt: number;
  readonly continuation: boolean;
  readonly watchSight: WatchSight;
  /** Whether the user has declined automatic decryption. */
  readonly isDeclined: boolean;
  readonly onDecrypt: (id: string) => void;
}

/** Shown until the message has been decrypted, which starts when it scrolls into view. */
export function EncryptedMessagePlaceholder(props: EncryptedMessagePlaceholderProps) {
  const { id, isDeclined, onDecrypt, watchSight, ...row } = props;
  const { formatMessage } = useAppIntl();
  const place = useRef<HTMLSpanElement>(null);
  useEffect(() => (place.current ? watchSight(place.current, id) : undefined), [id, isDeclined, watchSight]);
  return (
    <MessageRow {...row}>
      {isDeclined ? (
        <button
          type="button"
          onClick={() => onDecrypt(id)}
          className="flex items-center gap-1.5 text-muted-foreground hover:text-foreground"
        >
          <LockKeyhole aria-hidden className="size-4" />
          {formatMessage(MESSAGES.tapToDecrypt)}
        </button>
      ) : (
        <span ref={place} className="flex h-5.5 items-center">
          <Skeleton className="h-3.5" style={{ width: `${placeholderWidth(id)}%` }} />
        </span>
      )}
    </MessageRow>
  );
}

/** In percent. Computed from the id, so that a message keeps its width. */
function placeholderWidth(id: string): number {
  let hash = 0;
  for (const unit of id) hash = (Math.imul(hash, 31) + unit.charCodeAt(0)) >>> 0;
  return 25 + (hash % 60);
}

/** Shown when the user has declined automatic decryption. */
export function LockedBanner({ onDecrypt }: { readonly onDecrypt: () => void }) {
  const { formatMessage } = useAppIntl();
  return (
    <div className="flex flex-none items-center gap-3 border-b border-line px-4 py-2 text-sm">
      <p className="min-w-0 flex-1">{formatMessage(MESSAGES.locked)}</p>
      <Button size="small" onClick={onDecrypt}>
        {formatMessage(MESSAGES.decryptAll)}
      </Button>
    </div>
  );
}

export interface LegacyFallbackNoticeProps {
  readonly name: ReactNode;
  /** Undefined where old-style messages aren't possible: in groups and notes. */
  readonly onEnable: (() => void) | undefined;
}

/** Replaces the composer when a message could only be sent as an old-style one. */
export function LegacyFallbackNotice({ name, onEnable }: LegacyFallbackNoticeProps) {
  const { formatMessage } = useAppIntl();
  const isTheirLack = useHasNip44Signer();
  const hasNip04 = useNip04Supported();
  const reason = !hasNip04 && !isTheirLack ? NO_ENCRYPTION : !onEnable && MESSAGES.noOtherWay;
  if (reason) return <p className="mx-4 mb-4 flex-none text-sm text-muted-foreground">{formatMessage(reason)}</p>;
  return (
    <section className="mx-4 mb-4 grid flex-none justify-items-start gap-3 border-t border-line pt-3 text-sm">
      <p className="flex max-w-176 gap-2 text-muted-foreground">
        <LockKeyholeOpen aria-hidden className="size-4 flex-none" />
        <span>
          {formatMessage(isTheirLack ? MESSAGES.fallback : MESSAGES.fallbackOfOwn, {
            name: <strong className="font-semibold text-foreground">{name}</strong>,
          })}
        </span>
      </p>
      <Button onClick={onEnable}>{formatMessage(MESSAGES.enable)}</Button>
    </section>
  );
}
