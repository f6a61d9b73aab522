import { X } from 'lucide-react';
import { useEffect } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { lookUpAgain } from '#src/core/profiles/profile-sync.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { usePageTitle } from '#src/shell/ui/panes/page-title.ts';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { useOverlayFrame } from '#src/shell/ui/overlays/use-overlay-frame.ts';
import { useIsUserBlocked } from '../data/use-is-user-blocked.ts';
import { UnavailableProfile } from '../unavailable-profile.tsx';
import { HeldProfileMedia } from './held-profile-media.tsx';
import { ProfileBody } from './profile-body.tsx';

const MESSAGES = messageDescriptorMap({
  label: { id: 'profileDialog.label', defaultMessage: 'Profile' },
  close: { id: 'profileDialog.close', defaultMessage: 'Close profile' },
});

export interface ProfileDialogProps {
  readonly pubkey: Pubkey;
  readonly onClose: () => void;
}

/** The full profile of a user, on top of the page. The navigation rail next to it stays usable. */
export function ProfileDialog({ pubkey, onClose }: ProfileDialogProps) {
  const { formatMessage } = useAppIntl();
  const isBlocked = useIsUserBlocked(pubkey);
  usePageTitle(useDisplayName(pubkey, useAuthor(pubkey).data?.metadata));
  // Refreshes the profile, because the reader wants to see its current state.
  useEffect(() => lookUpAgain(pubkey), [pubkey]);
  return (
    // Escape, Back and the button also close it; this is only a larger target.
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions
    <div
      className="absolute inset-0 z-30 animate-enter bg-black/50 backdrop-blur-sm md:p-4"
      onClick={(event) => event.target === event.currentTarget && onClose()}
    >
      <div
        ref={useOverlayFrame<HTMLDivElement>(onClose)}
        role="dialog"
        aria-label={formatMessage(MESSAGES.label)}
        tabIndex={-1}
        className="relative mx-auto h-full max-w-4xl overflow-hidden bg-background outline-none cut-lg frame max-md:border-0 max-md:bg-none max-md:[clip-path:none]"
      >
        {isBlocked ? (
          <UnavailableProfile />
        ) : (
          <HeldProfileMedia pubkey={pubkey}>
            <ProfileBody key={pubkey} {...{ pubkey, onClose }} />
          </HeldProfileMedia>
        )}
        <IconButton
          label={formatMessage(MESSAGES.close)}
          className="absolute end-3 top-[calc(0.75rem+env(safe-area-inset-top))] bg-black/50! text-white! hover:bg-black/70!"
          onClick={onClose}
        >
          <X />
        </IconButton>
      </div>
    </div>
  );
}
