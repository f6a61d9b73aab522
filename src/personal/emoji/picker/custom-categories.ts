import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { CustomEmoji } from '../custom-emojis.ts';
import { groupCustomEmojiSections } from '../custom-emoji-sections.ts';

const MESSAGES = messageDescriptorMap({
  workspace: { id: 'emojiPicker.workspace', defaultMessage: 'Workspace' },
  custom: { id: 'emojiPicker.custom', defaultMessage: 'Custom' },
});

/** A category in the format of the emoji widget. */
export interface CustomCategory {
  readonly id: string;
  readonly name: string;
  readonly emojis: readonly WidgetEmoji[];
  /** The category whose button also represents this one. */
  readonly target?: CustomCategory | undefined;
}

interface WidgetEmoji {
  readonly id: string;
  readonly name: string;
  readonly keywords: readonly string[];
  /** `native` is the accessible name. */
  readonly skins: readonly { readonly src: string; readonly native: string }[];
}

const ID_PREFIX = 'custom:';
const CATEGORY_PREFIX = 'custom-';

export const customEmojiPickerId = (shortcode: string): string => ID_PREFIX + shortcode;
/** Undefined for standard emoji. */
export const shortcodeFromPickerId = (id: string): string | undefined =>
  id.startsWith(ID_PREFIX) ? id.slice(ID_PREFIX.length) : undefined;
export const isCustomCategoryId = (id: string): boolean => id.startsWith(CATEGORY_PREFIX);

/** One category for each source. `srcOf` returns the URL to load for an image; without one, the emoji is left out. */
export function buildCustomCategories(
  emojis: readonly CustomEmoji[],
  srcOf: (url: string) => string | undefined,
): CustomCategory[] {
  let target: CustomCategory | undefined;
  return groupCustomEmojiSections(emojis).map((section, index) => {
    const name = section.source === 'workspace' ? translate(MESSAGES.workspace) : section.name;
    const category = {
      id: CATEGORY_PREFIX + index,
      name: name ?? translate(MESSAGES.custom),
      emojis: section.emojis.flatMap(({ shortcode, url }) => {
        const src = srcOf(url);
        return src
          ? {
              id: customEmojiPickerId(shortcode),
              name: shortcode,
              keywords: [shortcode],
              skins: [{ src, native: `:${shortcode}:` }],
            }
          : [];
      }),
      ...(target && { target }),
    };
    target ??= category;
    return category;
  });
}
