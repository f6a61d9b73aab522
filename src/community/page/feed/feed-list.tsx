import { Fragment } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { DateDivider } from '#src/chat/timeline/list/dividers/dividers.tsx';
import { mayMentionEveryone } from '#src/community/protocol/rules/everyone-mentions.ts';
import { useCommunityPage } from '#src/community/sync/view/community-page.ts';
import { AggregateMessage, ChannelHeading } from './aggregate-message.tsx';
import type { FeedRow } from './plan-feed-rows.ts';

/** Messages of many channels. Each leads to its place in its own. */
export function FeedList({ rows }: { readonly rows: readonly FeedRow[] }) {
  const { channels, control, openMessage } = useCommunityPage();
  return rows.map(({ channelId, message, startsChannel, startsDay }) => {
    const channel = channels.find(({ idHex }) => idHex === channelId);
    const { content, pubkey } = message;
    return (
      <Fragment key={message.id}>
        {startsDay && <DateDivider ts={message.created_at} />}
        {startsChannel && <ChannelHeading channel={channel} />}
        <AggregateMessage
          message={message}
          everyoneMention={
            control !== undefined && mayMentionEveryone(content, control.roster, control.ownerHex, pubkey as Pubkey)
          }
          onJump={channel && (() => openMessage(channel.idHex, message))}
        />
      </Fragment>
    );
  });
}
