import type { AppConfig } from '#src/core/config/app-config.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { useFromSettings } from '#src/core/config/use-setting.ts';

const NONE: readonly string[] = [];

/** The categories of the channel list that the account has collapsed. */
export function useFoldedCategories(communityId: string) {
  const { updateConfig } = useAppContext();
  return {
    folded: useFromSettings((config) => config.collapsedChannelCategories[communityId] ?? NONE),
    toggle: (key: string) => updateConfig((current) => withToggledCategory(current, communityId, key)),
  };
}

function withToggledCategory(config: AppConfig, communityId: string, key: string): AppConfig {
  const { [communityId]: before = NONE, ...others } = config.collapsedChannelCategories;
  const folded = before.includes(key) ? before.filter((each) => each !== key) : [...before, key];
  return { ...config, collapsedChannelCategories: folded.length > 0 ? { ...others, [communityId]: folded } : others };
}
