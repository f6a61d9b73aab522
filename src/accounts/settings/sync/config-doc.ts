// The settings of one document on this device, together with the log of its editions. Both change together.
import { nowSeconds, sleep } from '#src/core/clock.ts';
import { DEFAULT_APP_CONFIG } from '#src/core/config/app-config.ts';
import type { AppContextValue } from '#src/core/config/app-context.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { settingsMergeLock } from '#src/core/names/locks.ts';
import { settingsEditionsKey } from '#src/core/names/storage-keys.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { ancestryOf } from '../documents/ancestry.ts';
import type { SettingsDocVersion } from '../documents/read-settings-doc.ts';
import { railLayoutOf, type SettingsDoc } from '../documents/settings-doc.ts';
import { keepOlderEntries, withFittingEntries } from './closed-marks.ts';
import { type ConfigDocName, isNotedByItself, isOfTheme, pickDocFields } from './config-fields.ts';
import { addOwnEdition, knownIds, noteChanges, takeInEdition, withNewSettings } from './edition-log.ts';
import { keepRoomsWithoutSpace, withFittingRooms } from './fitting-rooms.ts';
import { isSameValue, type SettingsValues } from './merge-settings.ts';
import { type Edition, type EditionLog, openEditionLog, startEditionLog, storeEditionLog } from './stored-editions.ts';

/** How long it takes until other tabs see what this one has stored. */
const STORAGE_DELAY_MS = 100;
/** Browsers suspend hidden tabs, also while they hold a lock. */
const TURN_TIMEOUT_MS = 1_000;

export class ConfigDoc {
  readonly #name: ConfigDocName;
  readonly #pubkey: Pubkey;
  readonly #storageKey: string;
  readonly #updateConfig: AppContextValue['updateConfig'];

  constructor(name: ConfigDocName, pubkey: Pubkey, updateConfig: AppContextValue['updateConfig']) {
    this.#name = name;
    this.#pubkey = pubkey;
    this.#storageKey = settingsEditionsKey(name, pubkey);
    this.#updateConfig = updateConfig;
  }

  /**
   * Marks the theme as chosen by the user on this device, even if it is unchanged. On a device that hasn't seen any
   * edition yet, the account's theme then doesn't replace it.
   */
  keepTheme(): void {
    const log = this.#openLog(this.#current());
    const [last] = log.editions;
    if (last.id !== '') return;
    const values = Object.fromEntries(Object.entries(last.values).filter(([field]) => !isOfTheme(field)));
    this.#storeLog(startEditionLog(values));
  }

  /** What the user has changed on a device that hasn't seen any edition yet. */
  chosen(): SettingsValues {
    const values = this.#current();
    const [last] = this.#openLog(values).editions;
    if (last.id !== '') return {};
    // `last.values` lacks the theme if the user has picked one, so that it counts as changed. It also lacks settings
    // that only a newer build knows; these count as unchanged.
    const before: Readonly<Record<string, unknown>> = {
      ...pickDocFields(DEFAULT_APP_CONFIG, this.#name),
      theme: null,
      ...last.values,
    };
    return Object.fromEntries(
      Object.entries(values).filter(([field, value]) => !isNotedByItself(field) && !isSameValue(before[field], value)),
    );
  }

  /**
   * Sets values that the user hasn't chosen. They only apply as long as the account's synced settings don't contain
   * them.
   */
  assume(values: SettingsValues): void {
    this.#updateConfig((config) => {
      const log = this.#openLog(pickDocFields(config, this.#name));
      const [last, ...others] = log.editions;
      const chosen = last.id === '' ? [] : (last.own ?? Object.keys(last.values));
      const open = Object.fromEntries(Object.entries(values).filter(([field]) => !chosen.includes(field)));
      this.#storeLog({ ...log, editions: [{ ...last, values: { ...last.values, ...open } }, ...others] });
      return { ...config, ...open };
    });
  }

  /**
   * Merges the editions into the settings. They must be sorted newest first. Tabs take turns, because each of them would
   * otherwise replace all settings by those that it knows.
   */
  async takeIn(versions: readonly SettingsDocVersion[]): Promise<void> {
    let hasMerged: boolean | undefined;
    const merge = (): boolean => (hasMerged ??= this.#merge(versions));
    await new Promise<void>((resolve, reject) => {
      withTabLock(settingsMergeLock(this.#pubkey), async () => {
        const isNews = hasMerged === undefined && merge();
        resolve();
        if (isNews) await sleep(STORAGE_DELAY_MS);
      }).catch(reject);
      void sleep(TURN_TIMEOUT_MS).then(resolve);
    });
    merge();
  }

  /** Records when settings were changed on this device, so that a later change on another one replaces them. */
  noteChanges(): void {
    const values = this.#current();
    const log = this.#openLog(values);
    const noted = noteChanges(log, values, nowSeconds());
    if (noted !== log) this.#storeLog(noted);
  }

  /** Returns whether any edition was new. */
  #merge(versions: readonly SettingsDocVersion[]): boolean {
    let hasMerged = false;
    this.#updateConfig((config) => {
      const before = pickDocFields(config, this.#name);
      let values = before;
      const known = this.#logToMerge(before);
      let log = known;
      for (const version of versions) {
        const { id, created_at: createdAt } = version.event;
        const edition = { id, createdAt, values: settingsOfDoc(this.#name, version.doc) };
        const taken = takeInEdition(log, edition, ancestryOf(version), values);
        if (!taken) continue;
        const merged = keepOlderEntries(edition.values, values, taken.values);
        const last = log.editions[0].values;
        ({ log, values } = { ...taken, values: keepRoomsWithoutSpace(edition.values, last, values, merged) });
      }
      hasMerged = log !== known;
      if (hasMerged) this.#storeLog(log);
      return isSameValue(before, values) ? config : { ...config, ...values };
    });
    return hasMerged;
  }

  /** Whether there are changes that the last edition doesn't contain. */
  hasUnsent(): boolean {
    const values = this.#current();
    const [last] = this.#openLog(values).editions;
    const [published, wanted] = [last.values, { ...last.values, ...values }].map((all) => fitting(all, last, true));
    return !isSameValue(published, wanted);
  }

  /** Whether settings chosen by the user would be lost together with this device. */
  isOnlyHere(): boolean {
    const [last] = this.#openLog(this.#current()).editions;
    return last.id === '' ? Object.keys(this.chosen()).length > 0 : this.hasUnsent();
  }

  /** As returned by `shortId`. */
  knownIds = (): string[] => knownIds(this.#openLog(this.#current()));

  addOwn({ event, doc }: SettingsDocVersion): void {
    const edition = { id: event.id, createdAt: event.created_at, values: settingsOfDoc(this.#name, doc) };
    this.#storeLog(addOwnEdition(this.#openLog(this.#current()), edition));
  }

  /**
   * Conversations that are already on the device when it receives its first edition count as changes made here, so that
   * those of both devices are kept and synced.
   */
  #logToMerge(values: SettingsValues): EditionLog {
    const log = this.#openLog(values);
    const [last] = log.editions;
    if (this.#name !== 'dms' || last.id !== '') return log;
    return { ...log, editions: [{ ...last, values: pickDocFields(DEFAULT_APP_CONFIG, 'dms') }] };
  }

  /** What the document should contain. `isLargeAccepted` as for `SettingsDocChange`. */
  values = (isLargeAccepted = false): SettingsValues => {
    const values = this.#current();
    return fitting(values, this.#openLog(values).editions[0], isLargeAccepted);
  };

  /** Reads the current values through `updateConfig`, because callers pass no other access to the settings. */
  #current(): SettingsValues {
    let values: SettingsValues = {};
    this.#updateConfig((config) => {
      values = pickDocFields(config, this.#name);
      return config;
    });
    return values;
  }

  #openLog(values: SettingsValues): EditionLog {
    const log = openEditionLog(this.#storageKey, values);
    return withNewSettings(log, pickDocFields(DEFAULT_APP_CONFIG, this.#name));
  }

  #storeLog(log: EditionLog): void {
    storeEditionLog(this.#storageKey, log);
  }
}

const fitting = (values: SettingsValues, last: Edition, isLargeAccepted: boolean): SettingsValues =>
  withFittingRooms(withFittingEntries(values), last.values, isLargeAccepted);

/** The settings in a document. */
function settingsOfDoc(name: ConfigDocName, doc: SettingsDoc): SettingsValues {
  const railLayout = name === 'rail' ? railLayoutOf(doc) : undefined;
  return pickDocFields(railLayout ? { ...doc, railLayout } : doc, name);
}
