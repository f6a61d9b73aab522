import type { AppRoute } from '#src/shell/routes/route-path.ts';
import type { TimelineTransport } from '../timeline/fold/types.ts';
import { Arrivals } from './arrivals/arrivals.tsx';
import { CheckZaps } from './check-zaps.ts';
import { OwedZaps } from './owed-zaps.ts';
import { OpenRoomMark } from './open-room-mark.tsx';
import type { ConversationProps } from './types.ts';

interface ConversationUpkeepProps extends Pick<ConversationProps, 'messageExtras'> {
  readonly room: AppRoute | undefined;
  readonly transport: TimelineTransport;
}

/** Everything that an open conversation does in the background. */
export function ConversationUpkeep({ messageExtras, room, transport }: ConversationUpkeepProps) {
  return (
    <>
      {room && <OpenRoomMark room={room} />}
      <OwedZaps transport={transport} />
      {transport.onchainClaims && <CheckZaps claims={transport.onchainClaims} />}
      <Arrivals messages={transport.messages} quarantinedIds={transport.quarantinedIds} messageExtras={messageExtras} />
    </>
  );
}
