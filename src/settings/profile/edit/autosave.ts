// Publishes edits shortly after the user has stopped typing.
import { replaceEqualDeep } from '@tanstack/react-query';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';

const AUTOSAVE_DEBOUNCE_MS = 650;
const SAVE_DELAYED_AFTER_MS = 45_000;

export type AutosaveStatus =
  | 'idle'
  /** The user is typing, or has left an invalid value. */
  | 'pending'
  | 'saving'
  /** Saving takes unusually long. */
  | 'delayed'
  | 'saved'
  | 'error';

export interface AutosaveState<Values> {
  readonly values: Values;
  readonly status: AutosaveStatus;
}

export interface AutosaveOptions<Values> {
  /** Invalid values aren't saved until they are corrected. */
  readonly wrongKeys: (values: Values) => readonly (keyof Values)[];
  /** Saves only these keys. `before` is what the user saw before changing them. */
  readonly save: (values: Values, keys: readonly (keyof Values)[], before: Values) => Promise<void>;
  readonly onFailure: (error: unknown) => void;
}

export class Autosave<Values extends object> {
  #state: AutosaveState<Values>;
  /** As last loaded or saved. */
  #stored: Values;
  /** The values at the time when the user began to change them. Newer ones may have been loaded since. */
  #seen: Values;
  #options: AutosaveOptions<Values> | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isSaving = false;
  readonly #changed = new Set<keyof Values>();
  readonly #changes = new Listeners();

  constructor(values: Values) {
    this.#stored = values;
    this.#seen = values;
    this.#state = { values, status: 'idle' };
  }

  readonly getState = (): AutosaveState<Values> => this.#state;

  readonly subscribe = (listener: () => void): Release => this.#changes.subscribe(listener);

  /** The disposer saves pending changes. */
  start(options: AutosaveOptions<Values>): Release {
    this.#options = options;
    return () => void this.saveNow();
  }

  /** Loads newly stored values. Those that the user is changing are kept. */
  load(values: Partial<Values>): void {
    this.#stored = { ...this.#stored, ...values };
    this.#update({ values: { ...this.#stored, ...pick(this.#state.values, this.#changed) } });
  }

  change(part: Partial<Values>): void {
    const values = { ...this.#state.values, ...part };
    for (const key of Object.keys(part) as (keyof Values)[]) {
      if (!this.#changed.has(key)) this.#seen = { ...this.#seen, ...pick(this.#state.values, [key]) };
      // While saving, returning to the stored value is also a change, because another one may just be replacing it.
      if (!this.#isSaving && isSame(values[key], this.#stored[key])) this.#changed.delete(key);
      else this.#changed.add(key);
    }
    clearTimeout(this.#timer);
    if (this.#isSaving) return this.#update({ values });
    if (this.#changed.size === 0) return this.#update({ values, status: 'saved' });
    this.#update({ values, status: 'pending' });
    this.#timer = setTimeout(() => void this.saveNow(), AUTOSAVE_DEBOUNCE_MS);
  }

  /** Saves without waiting for further changes. Never rejects. */
  readonly saveNow = async (): Promise<void> => {
    const options = this.#options;
    if (!options || this.#isSaving || this.#changed.size === 0) return;
    clearTimeout(this.#timer);
    this.#isSaving = true;
    this.#update({ status: 'saving' });
    const delayed = setTimeout(() => this.#update({ status: 'delayed' }), SAVE_DELAYED_AFTER_MS);
    const status = await this.#saveAll(options);
    clearTimeout(delayed);
    this.#isSaving = false;
    this.#update({ status });
  };

  async #saveAll({ wrongKeys, save, onFailure }: AutosaveOptions<Values>): Promise<AutosaveStatus> {
    // The user may continue typing meanwhile.
    while (this.#changed.size > 0) {
      const { values } = this.#state;
      const wrong = wrongKeys(values);
      const keys = [...this.#changed].filter((key) => !wrong.includes(key));
      if (keys.length === 0) return 'pending';
      try {
        await save(values, keys, this.#seen);
      } catch (error) {
        onFailure(error);
        return 'error';
      }
      this.#stored = { ...this.#stored, ...pick(values, keys) };
      this.#seen = { ...this.#seen, ...pick(values, keys) };
      for (const key of keys) if (isSame(this.#state.values[key], values[key])) this.#changed.delete(key);
    }
    return 'saved';
  }

  #update(part: Partial<AutosaveState<Values>>): void {
    this.#state = { ...this.#state, ...part };
    this.#changes.notify();
  }
}

const pick = <Values extends object>(values: Values, keys: Iterable<keyof Values>): Partial<Values> =>
  Object.fromEntries([...keys].map((key) => [key, values[key]])) as Partial<Values>;

const isSame = (a: unknown, b: unknown): boolean => replaceEqualDeep(a, b) === a;
