import { AppMessage } from '#src/i18n/app-message.tsx';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useVelkChannel } from './channel-context.ts';
import { NamedPerson, SystemRowFrame } from './row-frame.tsx';
import { describeSystemEvent } from './system-event.ts';

/** A notice from the server, such as a new member or topic. */
export function VelkSystemRow({ event }: { readonly event: TimelineMessage }) {
  const { person, text, values } = describeSystemEvent(event, useVelkChannel()?.serverPubkey);
  return (
    <SystemRowFrame createdAt={event.created_at}>
      {typeof text === 'string' ? (
        text
      ) : (
        <AppMessage {...text} values={{ ...values, name: <NamedPerson pubkey={person} /> }} />
      )}
    </SystemRowFrame>
  );
}
