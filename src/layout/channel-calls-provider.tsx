import { useContext, useState, type ReactNode } from 'react';
import { lazyModule } from '#src/core/waves.ts';
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { ChannelCallsContext } from '#src/community/view/channel/channel-calls.ts';
import { HeldCallContext } from '#src/calls/provider/held-call.ts';
import type { ChannelRosters } from '#src/calls/people/channels/channel-rosters.tsx';

const ChannelRostersSource = lazyPart(
  'page',
  async () => (await import('#src/calls/people/channels/channel-rosters.tsx')).ChannelRostersSource,
);
const loadJoining = lazyModule('page', () => import('#src/calls/people/join-voice.ts'));

/** Provides calls to the channels of a community's page. */
export function ChannelCallsProvider({ children }: { readonly children: ReactNode }) {
  const call = useContext(HeldCallContext);
  const nobody = useContext(ChannelCallsContext);
  const [rosters, setRosters] = useState<ChannelRosters>(nobody);
  return (
    <ChannelCallsContext
      value={{
        ...rosters,
        join: (...place) => {
          if (call) void loadJoining().then(({ joinVoice }) => joinVoice(call, ...place));
        },
      }}
    >
      {children}
      <LaterPart>
        <ChannelRostersSource onReady={setRosters} />
      </LaterPart>
    </ChannelCallsContext>
  );
}
