import type { CommunityId } from '#src/core/contracts/ids.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';

/**
 * The control entries of new communities from when they are complete until they are stored, which is only after the
 * first messages are shown. Whoever folds the stored entries has to add them.
 */
export const expectedControl = new Map<CommunityId, readonly PlainRumor[]>();
