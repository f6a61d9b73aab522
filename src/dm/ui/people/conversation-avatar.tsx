import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { AvatarInitial } from '#src/shell/ui/people/avatar-initial.tsx';
import { getAvatarShape } from '#src/shell/ui/people/avatar-shape.ts';
import { Avatar, AvatarFallback, AvatarImage } from '#src/shell/ui/people/avatar.tsx';
import { profileDisplayName } from '#src/shell/ui/people/display-name.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { NoteToSelfAvatar } from './note-to-self.tsx';

const MAX_TILES = 4;
const MIN_COUNT_PX = 7;
const COUNT_SHARE = 0.2;

export interface ConversationAvatarProps {
  readonly peers: readonly Pubkey[];
  readonly sizePx: number;
  readonly className?: string;
}

/** The avatar of a conversation: the other person, up to four members of a group, or the icon for notes. */
export function ConversationAvatar({ className, peers, sizePx }: ConversationAvatarProps) {
  const self = useCurrentUser().user?.pubkey;
  const size = { width: sizePx, height: sizePx };
  const [first] = peers;
  if (peers.length === 1 && first === self) return <NoteToSelfAvatar sizePx={sizePx} className={className} />;
  if (peers.length < 2) {
    return (
      <span style={size} className={cn('flex-none rounded-full bg-wash-2', className)}>
        {first && <PeerAvatar pubkey={first} />}
      </span>
    );
  }
  const tiles = peers.length > MAX_TILES ? peers.slice(0, MAX_TILES - 1) : peers;
  const rest = peers.length - tiles.length;
  return (
    <span
      aria-hidden
      style={size}
      className={cn(
        'grid flex-none grid-cols-2 gap-px overflow-hidden rounded-full',
        peers.length > 2 && 'grid-rows-2',
        className,
      )}
    >
      {tiles.map((peer, at) => (
        <PeerAvatar key={peer} pubkey={peer} isTile className={peers.length === 3 && at === 0 ? 'row-span-2' : ''} />
      ))}
      {rest > 0 && (
        <span
          className="num grid place-items-center bg-wash-3 font-semibold"
          style={{ fontSize: Math.max(MIN_COUNT_PX, Math.round(sizePx * COUNT_SHARE)) }}
        >
          +{rest}
        </span>
      )}
    </span>
  );
}

interface PeerAvatarProps {
  readonly pubkey: Pubkey;
  /** Whether it is part of a group's avatar, which clips it. */
  readonly isTile?: boolean;
  readonly className?: string;
}

function PeerAvatar({ className, isTile = false, pubkey }: PeerAvatarProps) {
  const { imeta, metadata } = useAuthor(pubkey).data ?? {};
  return (
    <Avatar
      aria-hidden
      shape={isTile ? undefined : getAvatarShape(metadata)}
      className={cn('block size-full', isTile && 'rounded-none', className)}
    >
      <AvatarImage src={metadata?.picture} imeta={imeta?.picture} />
      <AvatarFallback className="text-[min(42cqh,60cqw)]">
        <AvatarInitial name={profileDisplayName(metadata, pubkey)} pubkey={pubkey} />
      </AvatarFallback>
    </Avatar>
  );
}
