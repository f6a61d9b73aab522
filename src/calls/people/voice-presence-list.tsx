import { Hand } from 'lucide-react';
import { useContext } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { getAvatarShape, shapedAvatarActiveStyle } from '#src/shell/ui/people/avatar-shape.ts';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import type { VoiceTransportBadge } from '../signals/other-calls.ts';
import { listPeople } from './list-people.ts';
import { LiveBadge, MutedBadge, RecordingBadges, Sign, TransportBadge, WatchStreamBadge } from './badges.tsx';
import { VoiceUserActionsButton, VoiceUserContextMenu } from './voice-user-menu.tsx';

const MESSAGES = messageDescriptorMap({
  inVoice: { id: 'voicePresence.inVoice', defaultMessage: '{count} in voice' },
  handRaised: { id: 'voicePresence.handRaised', defaultMessage: 'Hand raised' },
});

type People = ReadonlySet<Pubkey>;

export interface VoicePresenceListProps {
  readonly participants: readonly Pubkey[];
  /** The community's members, who are listed first. */
  readonly members?: People;
  readonly speaking?: People;
  readonly muted?: People;
  readonly streaming?: People;
  readonly raised?: People;
  readonly recording?: People;
  readonly refusing?: People;
  readonly transports?: ReadonlyMap<Pubkey, VoiceTransportBadge>;
  /** Only people in the call can watch shared screens. */
  readonly canWatch?: boolean;
}

/** The list of people in a call, shown both to participants and to others. */
export function VoicePresenceList({
  canWatch = true,
  members,
  participants,
  transports,
  ...sets
}: VoicePresenceListProps) {
  const { formatMessage } = useAppIntl();
  const self = useContext(CurrentUserContext).user?.pubkey;
  const listed = listPeople(participants, { self, members });
  if (participants.length === 0) return null;
  return (
    <ul aria-label={formatMessage(MESSAGES.inVoice, { count: participants.length })} className="flex flex-col">
      {listed.map((pubkey) => (
        <li key={pubkey}>
          <VoicePresenceRow
            pubkey={pubkey}
            isSpeaking={sets.speaking?.has(pubkey) ?? false}
            isMuted={sets.muted?.has(pubkey) ?? false}
            isStreaming={sets.streaming?.has(pubkey) ?? false}
            isRaised={sets.raised?.has(pubkey) ?? false}
            isRecording={sets.recording?.has(pubkey) ?? false}
            isRefusing={sets.refusing?.has(pubkey) ?? false}
            transport={transports?.get(pubkey)}
            canWatch={canWatch}
          />
        </li>
      ))}
      {participants.length > listed.length && (
        <li className="num px-2 text-sm text-muted-foreground">+{participants.length - listed.length}</li>
      )}
    </ul>
  );
}

interface VoicePresenceRowProps {
  readonly pubkey: Pubkey;
  readonly isSpeaking: boolean;
  readonly isMuted: boolean;
  readonly isStreaming: boolean;
  readonly isRaised: boolean;
  readonly isRecording: boolean;
  readonly isRefusing: boolean;
  readonly transport: VoiceTransportBadge | undefined;
  readonly canWatch: boolean;
}

function VoicePresenceRow({ canWatch, pubkey, transport, ...is }: VoicePresenceRowProps) {
  const { formatMessage } = useAppIntl();
  const { data } = useAuthor(pubkey);
  const displayName = useDisplayName(pubkey, data?.metadata);
  const isMe = useContext(CurrentUserContext).user?.pubkey === pubkey;
  const isShaped = getAvatarShape(data?.metadata) !== undefined;
  const menu = { pubkey, displayName, showVolume: !isMe };
  return (
    <VoiceUserContextMenu {...menu}>
      <div className="group/person flex h-8 items-center gap-1.5 rounded-sm px-2 text-sm hover:bg-wash-2 touch:h-11">
        <span className="flex flex-none" style={is.isSpeaking && isShaped ? shapedAvatarActiveStyle : undefined}>
          <PersonAvatar pubkey={pubkey} className={cn('size-5', is.isSpeaking && !isShaped && 'ring-2 ring-success')} />
        </span>
        <span
          className={cn('min-w-0 flex-1 truncate', is.isSpeaking ? 'text-success' : 'text-muted-foreground')}
          data-speaking={is.isSpeaking || undefined}
        >
          <UserName pubkey={pubkey} name={displayName} />
        </span>
        {is.isStreaming && (isMe || !canWatch ? <LiveBadge /> : <WatchStreamBadge pubkey={pubkey} />)}
        <RecordingBadges recording={is.isRecording} refusing={is.isRefusing} />
        {transport && <TransportBadge transport={transport} />}
        {is.isRaised && (
          <Sign label={formatMessage(MESSAGES.handRaised)} className="text-warning">
            <Hand className="size-3.5" />
          </Sign>
        )}
        {is.isMuted && <MutedBadge />}
        <VoiceUserActionsButton
          {...menu}
          className="h-6 w-0 opacity-0 group-hover/person:w-6 group-hover/person:opacity-100 focus-visible:w-6 focus-visible:opacity-100 data-[state=open]:w-6 data-[state=open]:opacity-100 touch:size-11 touch:opacity-100"
        />
      </div>
    </VoiceUserContextMenu>
  );
}
