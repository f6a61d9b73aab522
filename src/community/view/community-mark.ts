import { isConfiguredCommunity } from '#src/core/config/build-config.ts';

/** The placeholder for this deployment's community icon. Other communities show the first letter of their name. */
export const communityMark = (communityId: string): string | undefined =>
  isConfiguredCommunity(communityId) ? '/logo.svg' : undefined;
