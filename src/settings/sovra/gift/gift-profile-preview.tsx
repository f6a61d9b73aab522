import { Camera } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { SovraLook } from '#src/personal/sovra/membership.ts';
import { SovraEffectOverlay } from '#src/personal/sovra/sovra-effect-overlay.tsx';
import { SovraPill } from '#src/personal/sovra/sovra-pill.tsx';
import { SOVRA_GREETING, SovraAvatar, SovraStyledName, type SovraSelf } from '../previews.tsx';

const MESSAGES = messageDescriptorMap({
  addPhoto: { id: 'giftPage.addPhoto', defaultMessage: 'Add photo' },
  choosePhoto: { id: 'giftPage.choosePhoto', defaultMessage: 'Choose your photo' },
});

interface GiftProfilePreviewProps {
  readonly self: SovraSelf;
  readonly look: SovraLook;
  /** A new avatar that hasn't been uploaded yet. */
  readonly photoUrl: string | undefined;
  /** Defined while the avatar can be changed. */
  readonly onPickPhoto: (() => void) | undefined;
}

/** The visitor's profile as others would see it. */
export function GiftProfilePreview({ self, look, photoUrl, onPickPhoto }: GiftProfilePreviewProps) {
  const { formatMessage } = useAppIntl();
  const hasPicture = Boolean(photoUrl ?? self.metadata?.picture);
  const avatar = <SovraAvatar self={self} frame={look.frame} photoUrl={photoUrl} className="size-20" />;
  return (
    <div className="relative w-72 max-w-full overflow-hidden rounded-lg border border-line bg-popover text-start">
      <div className="sovra-banner h-20" />
      <div className="grid grid-cols-1 justify-items-start gap-1 px-4 pb-5">
        <div className="-mt-10">
          {onPickPhoto ? (
            <button type="button" className="relative z-20 grid rounded-full" onClick={onPickPhoto}>
              <span className="sr-only">{formatMessage(MESSAGES.choosePhoto)}</span>
              {avatar}
              {hasPicture ? (
                <span
                  aria-hidden
                  className="absolute -end-1 -bottom-1 grid size-7 place-items-center rounded-full bg-primary text-primary-foreground"
                >
                  <Camera aria-hidden className="size-4" />
                </span>
              ) : (
                <span
                  aria-hidden
                  className="absolute inset-0 grid place-content-center justify-items-center gap-0.5 rounded-full bg-muted text-2xs font-semibold"
                >
                  <Camera aria-hidden className="size-5" />
                  {formatMessage(MESSAGES.addPhoto)}
                </span>
              )}
            </button>
          ) : (
            avatar
          )}
        </div>
        <div className="flex max-w-full items-center gap-1.5 text-lg">
          <SovraStyledName name={self.name} style={look.name} />
          <SovraPill force interactive={false} />
        </div>
        <p>{formatMessage(SOVRA_GREETING)}</p>
      </div>
      <SovraEffectOverlay key={look.effect} effect={look.effect} loop />
    </div>
  );
}
