import { useAppContext } from '#src/core/config/app-context.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import type { DmConversationKey } from '../types.ts';

const MAX_STARTED = 50;

/** Conversations that were opened before they had any messages, oldest first. They stay in the list. */
export function useStartedDms() {
  const { updateConfig } = useAppContext();
  const started = useSetting('startedDms') as readonly DmConversationKey[];
  return {
    started,
    isStarted: (key: DmConversationKey): boolean => started.includes(key),
    start(key: DmConversationKey): void {
      if (started.includes(key)) return;
      updateConfig((config) => ({ ...config, startedDms: [...config.startedDms, key].slice(-MAX_STARTED) }));
    },
  };
}
