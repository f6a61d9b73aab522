// Previews of the user as a member, next to the available choices.
import type { ReactNode } from 'react';
import type { ThemeColors } from '#src/core/config/app-config.ts';
import type { AuthorProfile } from '#src/core/profiles/author-profile.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { GiftBackdrop } from '#src/personal/sovra/celebration/gift-backdrop.tsx';
import { sovraFrameStyle, sovraNameStyle, type SovraLook } from '#src/personal/sovra/membership.ts';
import { SovraEffectOverlay } from '#src/personal/sovra/sovra-effect-overlay.tsx';
import { SovraPill } from '#src/personal/sovra/sovra-pill.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { AvatarInitial } from '#src/shell/ui/people/avatar-initial.tsx';
import { getAvatarShape } from '#src/shell/ui/people/avatar-shape.ts';
import { Avatar, AvatarFallback, AvatarImage } from '#src/shell/ui/people/avatar.tsx';
import './sovra.css';

export const SOVRA_GREETING = messageDescriptor({
  id: 'sovraIllustrations.message',
  defaultMessage: "gm everyone, I'm Sovra now \u2728",
});

/** The user shown in the previews. */
export interface SovraSelf extends Pick<AuthorProfile, 'imeta' | 'metadata'> {
  readonly name: string;
  readonly pubkey: string | undefined;
}

interface OfSelf {
  readonly self: SovraSelf;
}

/** The label of a style is its capitalised key. */
export const styleLabel = (key: string): string => key.charAt(0).toUpperCase() + key.slice(1);

export const SovraHero = ({ children }: { readonly children: ReactNode }) => (
  <div className="relative isolate grid justify-items-center gap-4 overflow-hidden rounded-lg border border-line px-4 py-8 text-center">
    <GiftBackdrop className="-z-1" />
    {children}
  </div>
);

interface SovraStyledNameProps {
  readonly name: string;
  readonly style?: SovraLook['name'];
  readonly className?: string;
}

export const SovraStyledName = ({ name, style, className }: SovraStyledNameProps) => (
  <span className={cn('name max-w-full truncate', className)} {...sovraNameStyle(style, 'always')}>
    {name}
  </span>
);

interface SovraAvatarProps extends OfSelf {
  readonly frame?: SovraLook['frame'];
  /** Replaces the profile's avatar. */
  readonly photoUrl?: string | undefined;
  readonly className?: string;
}

export const SovraAvatar = ({ self, frame, photoUrl, className }: SovraAvatarProps) => (
  <span className="sovra-sample inline-grid flex-none" {...sovraFrameStyle(frame)}>
    <Avatar shape={getAvatarShape(self.metadata)} className={cn('size-9', className)}>
      {photoUrl ? (
        <img src={photoUrl} alt="" className="size-full object-cover" />
      ) : (
        <AvatarImage src={self.metadata?.picture} imeta={self.imeta?.picture} />
      )}
      {!photoUrl && (
        <AvatarFallback>
          <AvatarInitial name={self.name} pubkey={self.pubkey} />
        </AvatarFallback>
      )}
    </Avatar>
  </span>
);

interface SovraMessagePreviewProps extends OfSelf, Pick<SovraLook, 'frame' | 'name'> {
  readonly showBadge?: boolean;
  readonly children?: ReactNode;
}

export function SovraMessagePreview({ self, name, frame, showBadge = true, children }: SovraMessagePreviewProps) {
  const { formatMessage } = useAppIntl();
  return (
    <div className="flex max-w-full min-w-0 items-start gap-3 text-start">
      <SovraAvatar self={self} frame={frame} />
      <div className="min-w-0">
        <div className="flex min-w-0 items-center gap-1.5">
          <SovraStyledName name={self.name} style={name} />
          {showBadge && <SovraPill force interactive={false} />}
        </div>
        <p className="text-base">{children ?? formatMessage(SOVRA_GREETING)}</p>
      </div>
    </div>
  );
}

export const SovraProfileCardPreview = ({ self, effect, frame, name }: OfSelf & SovraLook) => (
  <div className="relative w-40 flex-none overflow-hidden rounded-md border border-line bg-popover text-start">
    <div className="sovra-banner h-12" />
    <div className="grid grid-cols-1 justify-items-start gap-1 px-3 pb-4">
      <span className="-mt-6">
        <SovraAvatar self={self} frame={frame} className="size-12" />
      </span>
      <SovraStyledName name={self.name} style={name} />
      <span aria-hidden className="h-1.5 w-20 rounded-full bg-wash-3" />
    </div>
    <SovraEffectOverlay key={effect} effect={effect} loop />
  </div>
);

interface ThemeSwatchProps {
  readonly colors: ThemeColors;
  readonly className?: string;
}

/** A theme as a tiny picture of the app. */
export function ThemeSwatch({ colors: { background, primary, text }, className }: ThemeSwatchProps) {
  return (
    <span
      aria-hidden
      className={cn('grid w-20 content-center gap-1.5 rounded-md border border-line p-2.5', className)}
      style={{ backgroundColor: `hsl(${background})`, color: `hsl(${text})` }}
    >
      <span className="flex gap-1 *:size-1 *:rounded-full *:bg-current">
        <span />
        <span />
        <span />
      </span>
      <span className="h-1 w-full rounded-full bg-current opacity-40" />
      <span className="h-1 w-2/3 rounded-full bg-current opacity-70" />
      <span className="mt-0.5 h-2 w-1/2 rounded-sm" style={{ backgroundColor: `hsl(${primary})` }} />
    </span>
  );
}

export interface SovraChoiceTileProps {
  readonly active: boolean;
  readonly label: string;
  readonly onClick: () => void;
  /** A preview of the choice. */
  readonly children: ReactNode;
}

export const SovraChoiceTile = ({ active, label, onClick, children }: SovraChoiceTileProps) => (
  <button
    type="button"
    aria-pressed={active}
    data-tip={label}
    className="grid min-h-16 min-w-0 place-items-center rounded-md border border-line bg-wash px-1.5 transition-colors hover:bg-wash-2 aria-pressed:border-ring aria-pressed:bg-primary/15 aria-pressed:ring-1 aria-pressed:ring-ring"
    onClick={onClick}
  >
    <span className="sr-only">{label}</span>
    <span aria-hidden className="contents">
      {children}
    </span>
  </button>
);
