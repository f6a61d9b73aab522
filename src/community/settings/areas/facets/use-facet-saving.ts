import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { AREAS_MESSAGES } from '../areas-messages.ts';
import { applyFacetChange, type FacetChange, type MemberFacets } from './member-facets.ts';
import type { MemberAreas } from './use-member-areas.ts';

const SAVE_DELAY_MS = 700;

/** Shows each change immediately. Saves after a pause or when the user leaves the page. */
export function useFacetSaving({ mine, save }: Pick<MemberAreas, 'mine' | 'save'>) {
  const { formatMessage } = useAppIntl();
  const [pending, setPending] = useState<FacetChange>();
  const unsaved = useRef<FacetChange>(undefined);
  const saves = useRef(Promise.resolve());
  const keep = (change: FacetChange | undefined) => {
    unsaved.current = change;
    setPending(change);
  };
  const saveKept = async () => {
    const change = unsaved.current;
    if (!change) return;
    try {
      await save(change);
    } catch {
      // The change stays visible, and the next one triggers another attempt.
      toast({ title: formatMessage(AREAS_MESSAGES.saveFailed), variant: 'destructive' });
      return;
    }
    const next = unsaved.current;
    // Changes made in the meantime may undo what was just saved.
    keep(next && next !== change ? { was: change.own, own: next.own } : undefined);
  };
  const send = useEffectEvent(() => {
    saves.current = saves.current.then(saveKept);
  });
  useEffect(() => {
    if (!pending) return undefined;
    const timer = setTimeout(() => send(), SAVE_DELAY_MS);
    return () => clearTimeout(timer);
  }, [pending]);
  useEffect(() => () => send(), []);
  return {
    facets: pending ? applyFacetChange(pending, mine) : mine,
    change: (own: MemberFacets) => keep({ was: mine, own }),
  };
}
