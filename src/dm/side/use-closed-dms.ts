import { nowSeconds } from '#src/core/clock.ts';
import type { AppConfig } from '#src/core/config/app-config.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import type { DmConversationKey } from '../types.ts';
import { closedDmHides, type LatestMarker, type MarkedConversation } from './closed-conversations.ts';

/** The conversations that the user has closed. Synchronised between the account's devices. */
export function useClosedDms() {
  const { updateConfig } = useAppContext();
  const closedDms = useSetting('closedDms');
  const closeMany = (conversations: readonly MarkedConversation[]): void => {
    if (conversations.length > 0) updateConfig((config) => withClosed(config, conversations));
  };
  const reopenWhere = (isOpen: (key: string) => boolean): void => {
    if (!Object.keys(closedDms).some(isOpen)) return;
    updateConfig((config) => ({
      ...config,
      closedDms: Object.fromEntries(Object.entries(config.closedDms).filter(([key]) => !isOpen(key))),
    }));
  };
  return {
    isClosed: (key: DmConversationKey, latest?: LatestMarker): boolean => closedDmHides(closedDms[key], latest),
    close: (key: DmConversationKey, latest?: LatestMarker): void => closeMany([{ key, latest }]),
    closeMany,
    reopen: (key: DmConversationKey): void => reopenWhere((closed) => closed === key),
    /**
     * Call it with all conversations whenever they change. A conversation with a new message is reopened permanently.
     */
    reopenForNewMessages(conversations: readonly MarkedConversation[]): void {
      const latestOf = new Map<string, LatestMarker | undefined>(conversations.map(({ key, latest }) => [key, latest]));
      reopenWhere((key) => latestOf.has(key) && !closedDmHides(closedDms[key], latestOf.get(key)));
    },
  };
}

/** Closing a conversation also unpins it. */
function withClosed(config: AppConfig, conversations: readonly MarkedConversation[]): AppConfig {
  const marks = conversations.map(({ key, latest }) => [
    key,
    { ...(latest?.id && { eventId: latest.id }), createdAt: latest?.created_at ?? nowSeconds() },
  ]);
  const keys = new Set<string>(conversations.map(({ key }) => key));
  return {
    ...config,
    closedDms: { ...config.closedDms, ...Object.fromEntries(marks) },
    pinnedDms: config.pinnedDms.filter((key) => !keys.has(key)),
  };
}
