'use no memo';

import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { isAnonymousName, useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { ProfilePreviewCard } from '#src/shell/ui/people/profile-preview-card.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { CHIP_CLASS } from './self-link-chip.tsx';

export interface MentionChipProps {
  readonly pubkey: string;
  readonly noAtPrefix?: boolean;
}

/** A mentioned person. Pressing it opens their profile card. */
export function MentionChip({ pubkey, noAtPrefix = false }: MentionChipProps) {
  const { data } = useAuthor(pubkey);
  const name = useDisplayName(pubkey, data?.metadata);
  return (
    <ProfilePreviewCard pubkey={pubkey}>
      <button
        type="button"
        title={pubkey}
        className={cn(
          CHIP_CLASS,
          'max-w-full text-start hover:bg-primary/25',
          isAnonymousName(name) && 'text-muted-foreground',
        )}
      >
        <bdi>
          {!noAtPrefix && '@'}
          <UserName pubkey={pubkey} name={name} tags={data?.event?.tags} />
        </bdi>
      </button>
    </ProfilePreviewCard>
  );
}

const SHOWN_CHARS = 12;

/** A mentioned person whose profile isn't loaded. */
export const UnknownMention = ({ pubkey }: Pick<MentionChipProps, 'pubkey'>) => (
  <span title={pubkey} className="text-muted-foreground">
    @{safeNpubEncode(pubkey)?.slice(0, SHOWN_CHARS)}…
  </span>
);
