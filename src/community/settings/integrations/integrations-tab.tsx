import { useCommunityPage } from '#src/community/view/community-page.ts';
import { DiscordBridgeSection } from './discord-bridge-section.tsx';
import { RepositoriesSection } from './repositories-section.tsx';

/** Connections of the community to external services. */
export function IntegrationsTab() {
  const { can, isDissolved } = useCommunityPage();
  return (
    <div className="grid grid-cols-1 gap-8">
      <RepositoriesSection />
      <DiscordBridgeSection canManage={can.manageChannels && !isDissolved} />
    </div>
  );
}
