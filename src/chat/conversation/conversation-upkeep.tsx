import type { AppRoute } from '#src/shell/routes/route-path.ts';
import type { TimelineTransport } from '../timeline/fold/types.ts';
import { Arrivals } from './arrivals/arrivals.tsx';
import { OwedZaps } from './owed-zaps.ts';
import { OpenRoomMark } from './open-room-mark.tsx';

interface ConversationUpkeepProps {
  readonly room: AppRoute | undefined;
  readonly transport: TimelineTransport;
}

/** What an open conversation does beside showing itself. */
export function ConversationUpkeep({ room, transport }: ConversationUpkeepProps) {
  return (
    <>
      {room && <OpenRoomMark room={room} />}
      <OwedZaps transport={transport} />
      <Arrivals messages={transport.messages} quarantinedIds={transport.quarantinedIds} />
    </>
  );
}
