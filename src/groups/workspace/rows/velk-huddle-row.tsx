import { Headphones } from 'lucide-react';
import type { ReactNode } from 'react';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useVelkChannel } from './channel-context.ts';
import { huddleIdOf } from './huddles.ts';
import { NamedPerson, SystemRowFrame } from './row-frame.tsx';

const MESSAGES = messageDescriptorMap({
  title: {
    id: 'velkRows.huddle.title',
    defaultMessage: '{name} <muted>{ended, select, yes {held a huddle} other {started a huddle}}</muted>',
  },
  participants: {
    id: 'velkRows.huddle.participants',
    defaultMessage: '{count, plural, one {# participant} other {# participants}} in the huddle',
  },
  ended: { id: 'velkRows.huddle.ended', defaultMessage: 'Huddle ended' },
});

/** A huddle that was started in the channel: the number of its participants, or that it has ended. */
export function VelkHuddleRow({ event }: { readonly event: TimelineMessage }) {
  const { formatMessage } = useAppIntl();
  const huddles = useVelkChannel()?.huddles;
  const { isEnded = false, participants } = huddles?.get(huddleIdOf(event) ?? '') ?? {};
  const count = participants?.size ?? 0;
  return (
    <SystemRowFrame createdAt={event.created_at} icon={<Headphones className={isEnded ? undefined : 'text-success'} />}>
      <AppMessage
        {...MESSAGES.title}
        values={{ name: <NamedPerson pubkey={event.pubkey} />, muted, ended: isEnded ? 'yes' : 'no' }}
      />
      {isEnded && <> · {formatMessage(MESSAGES.ended)}</>}
      {!isEnded && count > 0 && <> · {formatMessage(MESSAGES.participants, { count })}</>}
    </SystemRowFrame>
  );
}

const muted = (parts: ReactNode[]) => <span>{parts}</span>;
