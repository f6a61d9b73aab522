import type { WorkerKnowledge } from './worker-vault.ts';

/**
 * What a page that has just been opened does not know yet stays as the last one left it. The page may be closed before it
 * knows more, while the push service goes on watching all that was registered.
 */
export function keepUnreadyParts(
  next: WorkerKnowledge,
  last: WorkerKnowledge | undefined,
  areGroupsReady: boolean,
): WorkerKnowledge {
  if (last?.policy.self !== next.policy.self) return next;
  const { dmReady, tavrineReady } = next.policy;
  const { knownConversations, knownPeers, mutedPeers, tavrine } = last.policy;
  return {
    policy: {
      ...next.policy,
      ...(!dmReady && { knownPeers, knownConversations, mutedPeers }),
      ...(!tavrineReady && { tavrine }),
    },
    notes: {
      ...next.notes,
      ...(!dmReady && { chosenPeers: last.notes.chosenPeers }),
      ...(!tavrineReady && { rooms: last.notes.rooms }),
      // Those that are there already may be new.
      ...(!areGroupsReady && { groupRelays: { ...last.notes.groupRelays, ...next.notes.groupRelays } }),
    },
  };
}
