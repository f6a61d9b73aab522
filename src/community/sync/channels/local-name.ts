import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import { baseLanguage } from '#src/i18n/languages.ts';
import { currentLocale, translate } from '#src/i18n/translate.ts';
import { localDescriptionsOf, localNamesOf, type TextsByLanguage } from '#src/community/protocol/rules/topic-texts.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';

const CHAT = { id: 'ostrel.chat', defaultMessage: 'Chat' };

/** A text in the reader's language, or else the original. */
export const localText = (texts: TextsByLanguage | undefined, locale: string, text: string): string =>
  texts?.[baseLanguage(locale)]?.trim() || text;

/**
 * The channel's name in the reader's language. The name of the main channel is defined by the app. Components must pass
 * the locale (see `translate`).
 */
export const channelNameIn = (
  channel: Pick<CommunityChannel, 'idHex' | 'name' | 'custom'>,
  locale = currentLocale(),
): string =>
  channel.idHex === MAIN_CHANNEL_ID ? translate(CHAT) : localText(localNamesOf(channel), locale, channel.name);

/** The channel under the name that the reader sees, for code that uses its `name`. */
export function withLocalName(channel: CommunityChannel, locale: string): CommunityChannel {
  const name = channelNameIn(channel, locale);
  return name === channel.name ? channel : { ...channel, name };
}

/** The channel's description in the reader's language. */
export const channelTopicIn = (channel: CommunityChannel, locale: string): string =>
  localText(localDescriptionsOf(channel), locale, channel.topic ?? '');
