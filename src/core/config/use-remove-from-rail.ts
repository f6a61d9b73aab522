import { useAppContext } from './app-context.ts';
import { removeRailKey } from './rail-layout.ts';

/** Removes a community, server or conversation from the navigation rail. */
export function useRemoveFromRail(): (key: string) => void {
  const { updateConfig } = useAppContext();
  return (key) =>
    updateConfig((config) => {
      const railLayout = removeRailKey(config.railLayout, key);
      const isSame = JSON.stringify(railLayout) === JSON.stringify(config.railLayout);
      return isSame ? config : { ...config, railLayout };
    });
}
