// The only way to write an account's lists. An edition replaces the whole list on every relay and in every other app,
// so it must never be written without having read the previous one.
import { nowSeconds } from '#src/core/clock.ts';
import { isPublishQueuedError, isTooLargeError, TooLargeError } from '#src/core/contracts/errors.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import { accountListLock } from '#src/core/names/locks.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { type MessageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { FOLLOW_LIST_KIND } from '../follows/follow-list.ts';
import { forgetLongFollowList } from '../follows/long-follow-list.ts';
import { catchUpList } from './catch-up-list.ts';
import { hasReachedAll, holdsChange } from './made-change.ts';
import { noteMissedRelays } from './missed-relays.ts';
import { publishEdition, readMadeChange, writeMadeChange, type ListEdition } from './publish-edition.ts';
import { readListAtHome } from './read-at-home.ts';
import type { ListAccess, ListReading } from './read-list.ts';

export interface ListChange<Result extends ListEdition | undefined> {
  readonly kind: number;
  /** The error when nothing was published because no relay has sent the list. */
  readonly unconfirmed: MessageDescriptor;
  /** The text when the list is too long for the account's relays or its remote signer. */
  readonly describeFull?: (error: TooLargeError) => string | Promise<string>;
  /** An edition that the caller got from elsewhere. */
  readonly known?: () => Rumor | null | undefined | Promise<Rumor | null | undefined>;
  /**
   * Returns the new edition, including everything that belongs to other writers. `undefined` leaves the list unchanged.
   */
  readonly edit: (reading: ListReading) => Result | Promise<Result>;
  /** Called as soon as the edition is safely stored, before the next change of this list begins. */
  readonly keep?: (event: NostrEvent, reading: ListReading) => void | Promise<void>;
}

const FULL = messageDescriptorMap({
  relays: {
    id: 'changeList.full',
    defaultMessage: 'This list is full: your relays accept no longer one. Remove something from it first.',
  },
  signer: {
    id: 'changeList.tooLongForSigner',
    defaultMessage:
      'This list is too long for your remote signer. Log in with a browser extension to change it. If it has only just become too long, removing something helps as well.',
  },
});

const describe = ({ limitedBy }: TooLargeError): string => translate(FULL[limitedBy]);

/** The list couldn't be read, so nothing was changed. A later attempt may succeed. */
export class ListUnreadError extends Error {}

/** Includes `undefined` if the edit can result in no change. */
type Published<Result> = Result extends undefined ? undefined : NostrEvent;

/**
 * Reads one of the account's lists, applies the change and publishes the result to the relays that have answered.
 * Changes are made one after another, across all tabs. Rejects with a `PublishQueuedError` when some relays will get it
 * later, and with a `TooLargeError` when the list has become too long.
 */
export const changeList = <Result extends ListEdition | undefined>(
  access: ListAccess,
  { kind, unconfirmed, describeFull = describe, known, edit, keep }: ListChange<Result>,
): Promise<Published<Result>> =>
  withTabLock(accountListLock(access.user.pubkey, kind), async () => {
    const found = await readListAtHome(access, kind, {
      known: await known?.(),
      made: await readMadeChange(access, kind),
    });
    if (found.answered.length === 0) throw new ListUnreadError(translate(unconfirmed));
    const reading = await catchUpList(access, kind, found);
    try {
      const edition = await edit(reading);
      if (!edition) return undefined as Published<Result>;
      noteMissedRelays(access.user.pubkey, access.relays, reading.answered);
      const event = await publishEdition(access, kind, reading, edition, (published) => keep?.(published, reading));
      return event as Published<Result>;
    } catch (error) {
      if (!isTooLargeError(error)) throw error;
      throw new TooLargeError(error.limitedBy, await describeFull(error));
    }
  });

/**
 * Applies changes again that are missing because of a silent relay or another device. Resolves to whether there were
 * any. Never writes a list that it hasn't read. `received`: an edition that a relay has just sent.
 */
export const repairList = (access: ListAccess, kind: number, received?: NostrEvent): Promise<boolean> =>
  withTabLock(accountListLock(access.user.pubkey, kind), async () => {
    const made = await readMadeChange(access, kind);
    if (!made || hasReachedAll(made, nowSeconds())) return false;
    if (received && holdsChange(received, made)) {
      // Other devices can read it from now on.
      if (made.isUnsent) await writeMadeChange(access, kind, { ...made, isUnsent: false, madeSecs: nowSeconds() });
      if (kind === FOLLOW_LIST_KIND) await forgetLongFollowList(access.user.pubkey);
      if (made.isSeen) return false;
    }
    const reading = await readListAtHome(access, kind, { made });
    return reading.answered.length > 0 && (await catchUpList(access, kind, reading)) !== reading;
  });

/** For callers that treat a list in the outbox like a delivered one. */
export async function evenIfQueued<Event extends NostrEvent | undefined>(
  change: Promise<Event>,
): Promise<Event | NostrEvent> {
  try {
    return await change;
  } catch (error) {
    if (isPublishQueuedError(error)) return error.event;
    throw error;
  }
}
