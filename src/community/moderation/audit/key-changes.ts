import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { decodeGuestbookEntries } from '#src/community/protocol/guestbook/guestbook-entries.ts';
import type { GuestbookContext } from '#src/community/protocol/guestbook/types.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { toUnsignedEvent } from '#src/community/sync/store/community-store.ts';
import type { AuditRow } from './audit-row.ts';

const CHANGED_KEYS = messageDescriptor({
  id: 'auditLogView.action.changedKeys',
  defaultMessage: "changed the community's keys",
});

/**
 * Lists who changed the community's keys, and when. Each change starts a new guestbook with a snapshot of the remaining
 * members.
 */
export function keyChangesOf(rumors: readonly PlainRumor[], context: GuestbookContext): AuditRow[] {
  const firstOf = new Map<string | undefined, PlainRumor>();
  decodeGuestbookEntries(rumors, context, ({ fromSnapshot }, rumor) => {
    const first = firstOf.get(rumor.streamPk);
    if (fromSnapshot && (!first || rumor.ms < first.ms)) firstOf.set(rumor.streamPk, rumor);
  });
  return Array.from(firstOf.values(), (rumor) => ({
    key: rumor.rumorId,
    author: rumor.author,
    createdAt: rumor.createdAt,
    action: translate(CHANGED_KEYS),
    targets: [],
    details: [],
    validity: 'unknown',
    rumor: toUnsignedEvent(rumor),
  }));
}
