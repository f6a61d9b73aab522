import { Phone } from 'lucide-react';
import { useContext, useState, useSyncExternalStore } from 'react';
import { isConfiguredCommunity } from '#src/core/config/build-config.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Dialog, DialogContent, DialogTitle } from '#src/shell/ui/overlays/dialog.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { usePresence } from '#src/community/admin/presence/community-presence-beacon.tsx';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { ChannelCallsContext } from '#src/community/view/channel/channel-calls.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { PULSE_MESSAGES } from './pulse-messages.ts';
import { watchedRooms } from './watched-rooms.ts';

const MAX_AVATARS = 4;

export interface NowStripProps {
  readonly liveDialogs: number;
  readonly onOpenDialogs: () => void;
}

/** Who is online and in voice now, and where discussions take place. */
export function NowStrip({ liveDialogs, onOpenDialogs }: NowStripProps) {
  const { formatMessage, formatNumber } = useAppIntl();
  const { community, control, me } = useCommunityPage();
  const { states } = usePresence(community?.idHex, me);
  const rooms = useTakenRooms();
  const [list, setList] = useState<'online' | 'voice'>();
  if (!community || !control || !me || control.banned.has(me)) return null;

  const online = isConfiguredCommunity(community.idHex)
    ? [...states.keys()].filter((pubkey) => !control.banned.has(pubkey)).sort()
    : [];
  const inVoice = new Set(rooms.flatMap(({ people }) => people));
  const facts = [
    { text: PULSE_MESSAGES.nowOnline, count: online.length, open: () => setList('online') },
    { text: PULSE_MESSAGES.nowVoice, count: inVoice.size, open: () => setList('voice') },
    { text: PULSE_MESSAGES.nowDialogs, count: liveDialogs, open: onOpenDialogs },
  ].filter(({ count }) => count > 0);
  if (facts.length === 0) return null;
  const titleOf = (text: (typeof facts)[number]['text'], count: number) =>
    formatMessage(text, { count: formatNumber(count) });
  return (
    <section aria-label={formatMessage(PULSE_MESSAGES.now)} className="grid flex-[1_1_12rem] gap-1">
      <p className="flex flex-wrap items-center gap-2">
        <span className="caps">{formatMessage(PULSE_MESSAGES.now)}</span>
        {facts.map(({ count, open, text }) => (
          <Button key={text.id} size="small" className="num" onClick={open}>
            {titleOf(text, count)}
          </Button>
        ))}
      </p>
      {rooms.length > 0 && <RoomList rooms={rooms} onJoin={() => setList(undefined)} />}
      <Dialog open={list !== undefined} onOpenChange={() => setList(undefined)}>
        <DialogContent aria-describedby={undefined} className="max-h-[85dvh] overflow-auto">
          <DialogTitle>
            {list === 'voice'
              ? titleOf(PULSE_MESSAGES.nowVoice, inVoice.size)
              : titleOf(PULSE_MESSAGES.nowOnline, online.length)}
          </DialogTitle>
          {list === 'voice' ? (
            <RoomList rooms={rooms} onJoin={() => setList(undefined)} />
          ) : (
            <ul className="grid gap-2">
              {online.map((pubkey) => (
                <li key={pubkey} className="flex min-w-0 items-center gap-3">
                  <PersonAvatar pubkey={pubkey} className="size-9 flex-none" />
                  <span className="truncate">
                    <UserName pubkey={pubkey} />
                  </span>
                </li>
              ))}
            </ul>
          )}
        </DialogContent>
      </Dialog>
    </section>
  );
}

interface TakenRoom {
  readonly room: CommunityChannel;
  readonly people: readonly Pubkey[];
}

/** The accessible voice channels that aren't empty. */
function useTakenRooms(): readonly TakenRoom[] {
  const { membersOf, watch } = useContext(ChannelCallsContext);
  const { channels, community, control, me, members } = useCommunityPage();
  const rooms = watchedRooms(channels, control, me);
  const people = useSyncExternalStore(
    (onChange) => {
      const releases = community ? rooms.map((room) => watch(community, room, onChange)) : [];
      return () => releases.forEach((release) => release());
    },
    // A string, so that the snapshot is equal while the same members are there.
    () => rooms.map((room) => membersOf(room, members).join()).join(';'),
  ).split(';');
  return rooms.flatMap((room, index) => {
    const inRoom = people[index];
    return inRoom ? { room, people: inRoom.split(',') as Pubkey[] } : [];
  });
}

interface RoomListProps {
  readonly rooms: readonly TakenRoom[];
  readonly onJoin: () => void;
}

function RoomList({ onJoin, rooms }: RoomListProps) {
  const { formatMessage, formatNumber } = useAppIntl();
  const { community, openChannel } = useCommunityPage();
  const { join } = useContext(ChannelCallsContext);
  return (
    <ul className="grid gap-1">
      {rooms.map(({ people, room }) => (
        <li key={room.idHex} className="flex min-w-0 flex-wrap items-center gap-x-3 gap-y-1">
          <span className="min-w-0 truncate font-medium">{room.name}</span>
          <span className="flex *:ring-2 *:ring-(--ground) *:not-first:-ms-1.25">
            {people.slice(0, MAX_AVATARS).map((pubkey) => (
              <PersonAvatar key={pubkey} pubkey={pubkey} className="size-6" withName />
            ))}
          </span>
          <span className="num text-sm text-muted-foreground">
            {formatMessage(PULSE_MESSAGES.nowVoice, { count: formatNumber(people.length) })}
          </span>
          <Button
            size="small"
            icon={<Phone className="size-4" />}
            aria-label={`${formatMessage(PULSE_MESSAGES.join)}: ${room.name}`}
            className="ms-auto"
            onClick={() => {
              onJoin();
              openChannel(room.idHex);
              // Checks again whether the member may join.
              if (community) join(community, room);
            }}
          >
            {formatMessage(PULSE_MESSAGES.join)}
          </Button>
        </li>
      ))}
    </ul>
  );
}
