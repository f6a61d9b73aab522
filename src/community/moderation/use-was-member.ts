import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useGuestbookRules } from '#src/community/view/use-channel-rules.ts';

/** Whether a person is or was a member of the open community, as far as this device knows. */
export function useWasMember(): (person: Pubkey) => boolean {
  const { community, members } = useCommunityPage();
  const { history } = useGuestbookRules(community);
  const present = new Set(members);
  return (person) => present.has(person) || history?.get(person)?.some(({ state }) => state === 'join') === true;
}
