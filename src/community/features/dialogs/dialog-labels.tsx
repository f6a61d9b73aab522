import { useEffect, useEffectEvent } from 'react';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { dialogRoute } from './use-dialog-links.ts';
import { useKnownDialogs } from './use-dialogs.ts';

export interface DialogLabelsProps {
  /** Receives the dialogs' titles, keyed by the paths of their links. */
  readonly onChange: (labels: ReadonlyMap<string, string>) => void;
}

/** Makes links to dialogs show their titles. */
export function DialogLabels({ onChange }: DialogLabelsProps): null {
  const { channels, community, communityId } = useCommunityPage();
  const { dialogs } = useKnownDialogs(community, channels);
  const notify = useEffectEvent(onChange);
  useEffect(() => {
    const labels = dialogs.map(({ id, title }) => [buildRoutePath(dialogRoute(communityId, id)), title] as const);
    if (labels.length > 0) notify(new Map(labels));
  }, [communityId, dialogs]);
  return null;
}
