import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { groupCustomEmojiSections, type CustomEmoji } from '../custom-emojis.ts';

const MESSAGES = messageDescriptorMap({
  workspace: { id: 'emojiPicker.workspace', defaultMessage: 'Workspace' },
  custom: { id: 'emojiPicker.custom', defaultMessage: 'Custom' },
});

/** In the form that the widget takes. */
export interface CustomCategory {
  readonly id: string;
  readonly name: string;
  readonly emojis: readonly WidgetEmoji[];
  /** The category whose button stands for this one as well. */
  readonly target?: CustomCategory | undefined;
}

interface WidgetEmoji {
  readonly id: string;
  readonly name: string;
  readonly keywords: readonly string[];
  /** `native` is its name for readers. */
  readonly skins: readonly { readonly src: string; readonly native: string }[];
}

const ID_PREFIX = 'custom:';
const CATEGORY_PREFIX = 'custom-';

export const customEmojiPickerId = (shortcode: string): string => ID_PREFIX + shortcode;
/** Nothing for the id of an emoji that everyone has. */
export const shortcodeFromPickerId = (id: string): string | undefined =>
  id.startsWith(ID_PREFIX) ? id.slice(ID_PREFIX.length) : undefined;
export const isCustomCategoryId = (id: string): boolean => id.startsWith(CATEGORY_PREFIX);

/** A category for each source. `srcOf` says what to load for a picture; without an answer the emoji is left out. */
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
