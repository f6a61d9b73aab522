// The emoji widget. Its data is one object for all its instances, and left alone it would fetch what it lacks from a
// server of its maker.
import emojiData from '@emoji-mart/data';
import { Data, FrequentlyUsed, init, Picker, SearchIndex } from 'emoji-mart';
import { currentLanguage } from '#src/i18n/translate.ts';
import type { FrequentReaction } from '../../reactions/frequent-reactions.ts';
import {
  customEmojiPickerId,
  isCustomCategoryId,
  shortcodeFromPickerId,
  type CustomCategory,
} from './custom-categories.ts';
import { openPicturesOf } from './unopened-pictures.ts';
import pickerStyles from './emoji-widget.css?raw';

interface WidgetData {
  readonly emojis: Record<string, unknown>;
  /** All there are; each instance shows some of them. */
  originalCategories: { readonly id: string }[];
}

export interface PickedEmoji {
  readonly id: string;
  /** Absent for a custom one. */
  readonly native?: string;
}

export interface WidgetOptions {
  readonly categories: readonly CustomCategory[];
  /** The row on top. */
  readonly frequent: readonly FrequentReaction[];
  readonly focusSearch: boolean;
  readonly onPick: (emoji: PickedEmoji) => void;
}

const BUTTON_PX = 40;
const CATEGORIES = ['people', 'nature', 'foods', 'activity', 'places', 'objects'];

/** English is built in. */
const TEXTS: Readonly<Record<string, () => Promise<{ readonly default: object }>>> = {
  de: () => import('@emoji-mart/data/i18n/de.json'),
  es: () => import('@emoji-mart/data/i18n/es.json'),
  fr: () => import('@emoji-mart/data/i18n/fr.json'),
  it: () => import('@emoji-mart/data/i18n/it.json'),
  ja: () => import('@emoji-mart/data/i18n/ja.json'),
  nl: () => import('@emoji-mart/data/i18n/nl.json'),
  pt: () => import('@emoji-mart/data/i18n/pt.json'),
  ru: () => import('@emoji-mart/data/i18n/ru.json'),
};

/** Puts a widget into the element. It is ready once its texts have loaded. */
export async function showEmojiWidget(container: HTMLElement, options: WidgetOptions): Promise<void> {
  const { categories, frequent, focusSearch, onPick } = options;
  const texts = await TEXTS[currentLanguage()]?.();
  // Others read the data too, and the widget writes into it.
  if (!Data) await init({ data: structuredClone(emojiData) });
  const data = Data as WidgetData;
  replaceCustomEmoji(data, categories);
  followAccount(data, frequent);
  const custom = categories.map(({ id }) => id);
  const picker = new Picker({
    // Functions would do as well, but then it may draw before it has called them.
    i18n: texts?.default,
    // With custom emoji there is no room left for the symbols.
    categories: ['frequent', ...custom, ...CATEGORIES, ...(custom.length > 0 ? [] : ['symbols']), 'flags'],
    theme: document.documentElement.classList.contains('dark') ? 'dark' : 'light',
    set: 'native',
    previewPosition: 'none',
    skinTonePosition: 'search',
    navPosition: 'bottom',
    maxFrequentRows: 1,
    dynamicWidth: true,
    perLine: Math.max(1, Math.floor(container.clientWidth / BUTTON_PX)),
    emojiButtonSize: BUTTON_PX,
    autoFocus: focusSearch,
    onEmojiSelect: onPick,
  }) as unknown as HTMLElement;
  const style = document.createElement('style');
  style.textContent = pickerStyles;
  picker.shadowRoot?.append(style);
  if (picker.shadowRoot) {
    openPicturesOf(picker.shadowRoot);
    nameParts(picker.shadowRoot);
  }
  container.replaceChildren(picker);
  container.addEventListener('keydown', (event) => leaveBy(event, picker), { capture: true });
}

/** The widget counts its buttons as if they were a list, and says which category is shown as if those were tabs. */
function nameParts(widget: ShadowRoot): void {
  const correct = () => {
    for (const button of widget.querySelectorAll('button[aria-posinset]')) {
      button.removeAttribute('aria-posinset');
      button.removeAttribute('aria-setsize');
    }
    const categories = widget.querySelector('#nav:not([role])');
    categories?.setAttribute('role', 'tablist');
    categories?.querySelectorAll('button').forEach((button) => button.setAttribute('role', 'tab'));
  };
  new MutationObserver(correct).observe(widget, {
    childList: true,
    subtree: true,
    attributeFilter: ['aria-posinset'],
  });
  correct();
}

/** With nothing to clear, the search would keep Escape to itself and drop the focus. The key is meant for what lies around. */
function leaveBy(event: KeyboardEvent, picker: HTMLElement): void {
  if (event.key !== 'Escape' || event.defaultPrevented || picker.shadowRoot?.querySelector('input')?.value) return;
  event.stopPropagation();
  picker.parentElement?.parentElement?.dispatchEvent(new KeyboardEvent('keydown', event));
}

/** An emoji that has left the account's list is neither shown nor found any more. */
function replaceCustomEmoji(data: WidgetData, categories: readonly CustomCategory[]): void {
  for (const id of Object.keys(data.emojis)) if (shortcodeFromPickerId(id) !== undefined) delete data.emojis[id];
  for (const emoji of categories.flatMap(({ emojis }) => emojis)) data.emojis[emoji.id] = emoji;
  data.originalCategories = [...data.originalCategories.filter(({ id }) => !isCustomCategoryId(id)), ...categories];
  SearchIndex.reset();
}

/** The widget's own counts would know nothing of the account's other devices. */
function followAccount({ emojis }: WidgetData, frequent: readonly FrequentReaction[]): void {
  const ids = frequent.flatMap(({ pickerId, url }) =>
    pickerId ? (url ? customEmojiPickerId(pickerId) : pickerId) : [],
  );
  const get = ({ perLine }: { readonly perLine: number }) =>
    [...new Set([...ids, ...FrequentlyUsed.DEFAULTS])].filter((id) => id in emojis).slice(0, perLine);
  Object.assign(FrequentlyUsed, { get, add: () => {} });
}
