// The emoji widget. All its instances share one data object. Without one, it would download the data from its maker's
// server.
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
  /** Of all instances. Each shows some of them. */
  originalCategories: { readonly id: string }[];
}

export interface PickedEmoji {
  readonly id: string;
  /** Undefined for custom emoji. */
  readonly native?: string;
}

export interface WidgetOptions {
  readonly categories: readonly CustomCategory[];
  /** Shown in the first row. */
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

/** Shows a widget in the element. Resolves once its texts have loaded. */
export async function showEmojiWidget(container: HTMLElement, options: WidgetOptions): Promise<void> {
  const { categories, frequent, focusSearch, onPick } = options;
  const texts = await TEXTS[currentLanguage()]?.();
  // The widget modifies the data, which other code reads too.
  if (!Data) await init({ data: structuredClone(emojiData) });
  const data = Data as WidgetData;
  replaceCustomEmoji(data, categories);
  followAccount(data, frequent);
  const custom = categories.map(({ id }) => id);
  const picker = new Picker({
    // Passed as an object: with functions, the widget may render before calling them.
    i18n: texts?.default,
    // With custom emoji, the navigation has no room for the symbols.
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

/**
 * Corrects the widget's ARIA attributes. It numbers its buttons like list items, and marks the current category in a
 * way that is valid only for tabs.
 */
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

/**
 * With an empty search field, the widget would swallow Escape and drop the focus. The key is meant for the page around
 * it.
 */
function leaveBy(event: KeyboardEvent, picker: HTMLElement): void {
  if (event.key !== 'Escape' || event.defaultPrevented || picker.shadowRoot?.querySelector('input')?.value) return;
  event.stopPropagation();
  picker.parentElement?.parentElement?.dispatchEvent(new KeyboardEvent('keydown', event));
}

/** Also removes the previous custom emoji, so that the widget neither shows nor finds them any more. */
function replaceCustomEmoji(data: WidgetData, categories: readonly CustomCategory[]): void {
  for (const id of Object.keys(data.emojis)) if (shortcodeFromPickerId(id) !== undefined) delete data.emojis[id];
  for (const emoji of categories.flatMap(({ emojis }) => emojis)) data.emojis[emoji.id] = emoji;
  data.originalCategories = [...data.originalCategories.filter(({ id }) => !isCustomCategoryId(id)), ...categories];
  SearchIndex.reset();
}

/** Replaces the widget's own usage counts, which don't include the account's other devices. */
function followAccount({ emojis }: WidgetData, frequent: readonly FrequentReaction[]): void {
  const ids = frequent.flatMap(({ pickerId, url }) =>
    pickerId ? (url ? customEmojiPickerId(pickerId) : pickerId) : [],
  );
  const get = ({ perLine }: { readonly perLine: number }) =>
    [...new Set([...ids, ...FrequentlyUsed.DEFAULTS])].filter((id) => id in emojis).slice(0, perLine);
  Object.assign(FrequentlyUsed, { get, add: () => {} });
}
