// Publishes what somebody edits a moment after they stop typing.
import { replaceEqualDeep } from '@tanstack/react-query';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';

const AUTOSAVE_DEBOUNCE_MS = 650;
const SAVE_DELAYED_AFTER_MS = 45_000;

export type AutosaveStatus =
  | 'idle'
  /** Somebody is typing, or has left a value that can't be saved. */
  | 'pending'
  | 'saving'
  /** It takes unusually long. */
  | 'delayed'
  | 'saved'
  | 'error';

export interface AutosaveState<Values> {
  readonly values: Values;
  readonly status: AutosaveStatus;
}

export interface AutosaveOptions<Values> {
  /** What can't be saved as it is waits until it is put right. */
  readonly wrongKeys: (values: Values) => readonly (keyof Values)[];
  /** Only these keys have changed. `before` is what the person saw before they changed them. */
  readonly save: (values: Values, keys: readonly (keyof Values)[], before: Values) => Promise<void>;
  readonly onFailure: (error: unknown) => void;
}

export class Autosave<Values extends object> {
  #state: AutosaveState<Values>;
  /** As last loaded or saved. */
  #stored: Values;
  /** What stood there when the person began to change it. Newer values may have been loaded since. */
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

  /** The release saves what has not been saved yet. */
  start(options: AutosaveOptions<Values>): Release {
    this.#options = options;
    return () => void this.saveNow();
  }

  /** What is stored now. What the person is just changing stays as they have it. */
  load(values: Partial<Values>): void {
    this.#stored = { ...this.#stored, ...values };
    this.#update({ values: { ...this.#stored, ...pick(this.#state.values, this.#changed) } });
  }

  change(part: Partial<Values>): void {
    const values = { ...this.#state.values, ...part };
    for (const key of Object.keys(part) as (keyof Values)[]) {
      if (!this.#changed.has(key)) this.#seen = { ...this.#seen, ...pick(this.#state.values, [key]) };
      // What is being saved may be the value that it returns to.
      if (!this.#isSaving && isSame(values[key], this.#stored[key])) this.#changed.delete(key);
      else this.#changed.add(key);
    }
    clearTimeout(this.#timer);
    if (this.#isSaving) return this.#update({ values });
    if (this.#changed.size === 0) return this.#update({ values, status: 'saved' });
    this.#update({ values, status: 'pending' });
    this.#timer = setTimeout(() => void this.saveNow(), AUTOSAVE_DEBOUNCE_MS);
  }

  /** Without waiting for more. It never fails. */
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
    // Somebody may go on typing meanwhile.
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
