import { baseLanguage } from '#src/i18n/languages.ts';
import { localDescriptionsOf, localNamesOf, type TextsByLanguage } from '#src/community/protocol/rules/topic-texts.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';

/** A text in the reader's language, or as it was written first. */
export const localText = (texts: TextsByLanguage | undefined, locale: string, text: string): string =>
  texts?.[baseLanguage(locale)]?.trim() || text;

/** What the reader calls the channel. */
export const channelNameIn = (channel: CommunityChannel, locale: string): string =>
  localText(localNamesOf(channel), locale, channel.name);

/** What the channel is for. */
export const channelTopicIn = (channel: CommunityChannel, locale: string): string =>
  localText(localDescriptionsOf(channel), locale, channel.topic ?? '');
