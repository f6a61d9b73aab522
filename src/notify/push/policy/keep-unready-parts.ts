import type { WorkerKnowledge } from './worker-vault.ts';

/**
 * Keeps the last stored values for everything that a newly opened page doesn't know yet. The page may be closed before
 * it has loaded them, while the push service still watches everything that was registered.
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
      // Existing ones may be outdated, so new ones have priority.
      ...(!areGroupsReady && { groupRelays: { ...last.notes.groupRelays, ...next.notes.groupRelays } }),
    },
  };
}
