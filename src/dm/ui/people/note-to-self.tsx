import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';

/** The name of an account's conversation with itself. */
export const NOTE_TO_SELF_LABEL = messageDescriptor({ id: 'noteToSelfAvatar.label', defaultMessage: 'Notes' });

const ICON_SHARE = 0.625;
const SHEET = 'M8 3h8a3 3 0 0 1 3 3v12a3 3 0 0 1-3 3H8a3 3 0 0 1-3-3V6a3 3 0 0 1 3-3Z';
/** Small icons only have room for two lines. */
const FEW_LINES = 'M8.5 10h7M8.5 14h7';
const LINES = 'M8.5 8.5h7M8.5 12h7M8.5 15.5h7';

export function NoteToSelfIcon({ sizePx = 48 }: { readonly sizePx?: number }) {
  const isSmall = sizePx < 32;
  return (
    <svg
      aria-hidden
      viewBox="0 0 24 24"
      width={sizePx}
      height={sizePx}
      fill="none"
      stroke="currentColor"
      strokeWidth={isSmall ? 2.25 : sizePx < 80 ? 1.75 : 1.5}
      strokeLinecap="round"
      strokeLinejoin="round"
    >
      <path d={SHEET} />
      <path d={isSmall ? FEW_LINES : LINES} />
    </svg>
  );
}

export interface NoteToSelfAvatarProps {
  readonly sizePx: number;
  readonly className?: string | undefined;
}

export function NoteToSelfAvatar({ className, sizePx }: NoteToSelfAvatarProps) {
  const { formatMessage } = useAppIntl();
  return (
    <span
      role="img"
      aria-label={formatMessage(NOTE_TO_SELF_LABEL)}
      style={{ width: sizePx, height: sizePx }}
      className={cn('grid flex-none place-items-center rounded-full bg-wash-3 text-foreground', className)}
    >
      <NoteToSelfIcon sizePx={sizePx * ICON_SHARE} />
    </span>
  );
}
