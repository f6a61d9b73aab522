import { findOwnMissing } from './find-own-missing.ts';
import { listOwnAppData } from './list-own-app-data.ts';
import { listOwnGuestbookEntries } from './list-own-guestbook-entries.ts';
import { listOwnKeyDeliveries } from './list-own-key-deliveries.ts';
import { listOwnMessages } from './list-own-messages.ts';
import type { OwnRumor } from './own-rumor.ts';
import type { RestorePart } from './types.ts';

/** Combines them, so that they share one request. */
export const ownWritings: RestorePart<OwnRumor> = {
  async listOwed(context) {
    const lists = await Promise.all([
      listOwnGuestbookEntries(context),
      listOwnAppData(context),
      listOwnKeyDeliveries(context),
      listOwnMessages(context),
    ]);
    return { owed: lists.flatMap(({ owed }) => owed), hasMore: lists.some(({ hasMore }) => hasMore) };
  },
  findMissing: findOwnMissing,
};
