import { useFrequentReactions } from '#src/personal/reactions/frequent-reactions.ts';
import { buildQuickReactions } from '#src/personal/reactions/quick-reactions.ts';
import { useQuickReactionList } from './use-quick-reaction-list.ts';

/** The reactions to offer: those the person has chosen, then those used most. */
export function useQuickReactionSlots(pubkey: string | undefined, slots = 3) {
  const frequent = useFrequentReactions(pubkey);
  const { reactions } = useQuickReactionList();
  return buildQuickReactions(frequent, reactions, slots);
}
