import { useEffect } from 'react';
import { useChannelTools } from '#src/community/view/channel/channel-tools.ts';
import { useChannelLimits } from '#src/community/view/channel/use-channel-limits.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';

/** Provides the limits of the open channel, so that nothing is offered that would be refused. */
export function ChannelLimits() {
  const { fileRefusal, noReactions, threadRefusal } = useChannelLimits(useCommunityPage().channel);
  const [, setTools] = useChannelTools() ?? [];
  useEffect(() => {
    setTools?.((tools) => ({ ...tools, fileRefusal, limits: { noReactions, threadRefusal } }));
  }, [fileRefusal, noReactions, setTools, threadRefusal]);
  return null;
}
