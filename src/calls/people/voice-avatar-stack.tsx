import { Volume2 } from 'lucide-react';
import { useContext } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Tooltip, TooltipContent, TooltipTrigger } from '#src/shell/ui/overlays/tooltip.tsx';
import { getAvatarShape, shapedAvatarGapStyle } from '#src/shell/ui/people/avatar-shape.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { listPeople } from './list-people.ts';

const IN_VOICE = { id: 'voicePresence.inVoice', defaultMessage: '{count} in voice' };
/** Further people are only counted. */
const MAX_AVATARS = 3;

export interface VoiceAvatarStackProps {
  readonly participants: readonly Pubkey[];
}

/** A compact view of who is in a call. */
export function VoiceAvatarStack({ participants }: VoiceAvatarStackProps) {
  const label = useAppIntl().formatMessage(IN_VOICE, { count: participants.length });
  const self = useContext(CurrentUserContext).user?.pubkey;
  if (participants.length === 0) return null;
  const listed = listPeople(participants, { self });
  const [unseen, unnamed] = [participants.length - MAX_AVATARS, participants.length - listed.length];
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <span role="img" aria-label={label} className="inline-flex items-center gap-1 text-xs text-success">
          <Volume2 className="size-4" />
          <span className="flex -space-x-1.5">
            {listed.slice(0, MAX_AVATARS).map((pubkey) => (
              <SmallVoiceAvatar key={pubkey} pubkey={pubkey} />
            ))}
          </span>
          {unseen > 0 && `+${unseen}`}
        </span>
      </TooltipTrigger>
      <TooltipContent>
        <span className="block font-semibold">{label}</span>
        {listed.map((pubkey) => (
          <span key={pubkey} className="block">
            <UserName pubkey={pubkey} />
          </span>
        ))}
        {unnamed > 0 && `+${unnamed}`}
      </TooltipContent>
    </Tooltip>
  );
}

/** The avatars overlap, so each has an outline in the background colour. */
function SmallVoiceAvatar({ pubkey }: { readonly pubkey: Pubkey }) {
  const isShaped = getAvatarShape(useAuthor(pubkey).data?.metadata) !== undefined;
  return (
    <span className="flex" style={isShaped ? shapedAvatarGapStyle : undefined}>
      <PersonAvatar pubkey={pubkey} className={cn('size-5', !isShaped && 'ring-2 ring-background')} />
    </span>
  );
}
