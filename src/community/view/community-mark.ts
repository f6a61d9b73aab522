import { isConfiguredCommunity } from '#src/core/config/build-config.ts';

/** What stands in for the picture of this deployment's community. Others show the first letter of their name. */
export const communityMark = (communityId: string): string | undefined =>
  isConfiguredCommunity(communityId) ? '/logo.svg' : undefined;
