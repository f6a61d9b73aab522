import { Fragment } from 'react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';

const MESSAGES = messageDescriptorMap({
  fallback: { id: 'velkDmName.fallback', defaultMessage: 'Direct message' },
  more: { id: 'velkDmName.more', defaultMessage: '+{count}' },
});

const MAX_NAMES = 3;

interface VelkDmNameProps {
  readonly members: readonly string[];
  readonly selfPubkey?: string | undefined;
}

/** The name of a direct conversation, made of its other members' names. */
export function VelkDmName({ members, selfPubkey }: VelkDmNameProps) {
  const { formatMessage } = useAppIntl();
  const others = members.filter((pubkey) => pubkey !== selfPubkey);
  const people = others.length > 0 || !selfPubkey ? others : [selfPubkey];
  if (people.length === 0 || members.length === 0) return formatMessage(MESSAGES.fallback);
  const count = people.length - MAX_NAMES;
  return (
    <>
      {people.slice(0, MAX_NAMES).map((pubkey, index) => (
        <Fragment key={pubkey}>
          {index > 0 && ', '}
          <UserName pubkey={pubkey} />
        </Fragment>
      ))}
      {count > 0 && ` ${formatMessage(MESSAGES.more, { count })}`}
    </>
  );
}
