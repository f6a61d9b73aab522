// The one way to write an account's lists. An edition replaces the whole list on every relay and in every other program,
// so nobody may write one without having seen what it replaces.
import { nowSeconds } from '#src/core/clock.ts';
import { isPublishQueuedError } from '#src/core/contracts/errors.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import { accountListLock } from '#src/core/names/locks.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { catchUpList } from './catch-up-list.ts';
import { holdsChange, isOver } from './made-change.ts';
import { publishEdition, readMadeChange, writeMadeChange, type ListEdition } from './publish-edition.ts';
import { readListAtHome } from './read-at-home.ts';
import type { ListAccess, ListReading } from './read-list.ts';

export interface ListChange<Result extends ListEdition | undefined> {
  readonly kind: number;
  /** Why nothing was published: the relays did not tell what the list holds. */
  readonly unconfirmed: MessageDescriptor;
  /** An edition that the caller has from elsewhere. */
  readonly known?: () => Rumor | null | undefined | Promise<Rumor | null | undefined>;
  /** The new edition, which keeps what the writer doesn't own. Nothing leaves the list as it is. */
  readonly edit: (reading: ListReading) => Result | Promise<Result>;
  /** Called as soon as the edition can't be lost any more, and before the next change of this list begins. */
  readonly keep?: (event: NostrEvent, reading: ListReading) => void | Promise<void>;
}

/** Nothing, where an edit may find nothing to change. */
type Published<Result> = Result extends undefined ? undefined : NostrEvent;

/**
 * Reads one of the account's lists, has it changed and publishes the result to the relays that have answered; one change
 * after another, in all tabs. A `PublishQueuedError` says that some of them will get it later.
 */
export const changeList = <Result extends ListEdition | undefined>(
  access: ListAccess,
  { kind, unconfirmed, known, edit, keep }: ListChange<Result>,
): Promise<Published<Result>> =>
  withTabLock(accountListLock(access.user.pubkey, kind), async () => {
    const found = await readListAtHome(access, kind, {
      known: await known?.(),
      made: await readMadeChange(access, kind),
    });
    if (found.answered.length === 0) throw new Error(translate(unconfirmed));
    const reading = await catchUpList(access, kind, found);
    const edition = await edit(reading);
    if (!edition) return undefined as Published<Result>;
    const event = await publishEdition(access, kind, reading, edition, (published) => keep?.(published, reading));
    return event as Published<Result>;
  });

/**
 * Makes changes again that a silent relay or another device has missed. Whether there were any. It never writes a list
 * that it has not read. `received`: an edition that a relay has just sent.
 */
export const repairList = (access: ListAccess, kind: number, received?: NostrEvent): Promise<boolean> =>
  withTabLock(accountListLock(access.user.pubkey, kind), async () => {
    const made = await readMadeChange(access, kind);
    if (!made || isOver(made, nowSeconds())) return false;
    if (received && holdsChange(received, made)) {
      // Other devices can read it from now on.
      if (made.isUnsent) await writeMadeChange(access, kind, { ...made, isUnsent: false, madeSecs: nowSeconds() });
      if (made.isSeen) return false;
    }
    const reading = await readListAtHome(access, kind, { made });
    return reading.answered.length > 0 && (await catchUpList(access, kind, reading)) !== reading;
  });

/** For callers to whom a list that waits for some relays is as good as a delivered one. */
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
