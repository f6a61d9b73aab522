import { useAppContext } from '#src/core/config/app-context.ts';

const NONE: readonly string[] = [];

/** Which categories of the channel list the account has folded. */
export function useFoldedCategories(communityId: string) {
  const { config, updateConfig } = useAppContext();
  return {
    folded: config.collapsedChannelCategories[communityId] ?? NONE,
    toggle: (key: string) =>
      updateConfig((current) => {
        const { [communityId]: before = NONE, ...others } = current.collapsedChannelCategories;
        const folded = before.includes(key) ? before.filter((each) => each !== key) : [...before, key];
        const collapsedChannelCategories = folded.length > 0 ? { ...others, [communityId]: folded } : others;
        return { ...current, collapsedChannelCategories };
      }),
  };
}
