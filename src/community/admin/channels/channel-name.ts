import { translate } from '#src/i18n/translate.ts';
import { refuseLongName } from '#src/community/protocol/editions/kind-editions.ts';

const NAME_REQUIRED = { id: 'useCommunityActions.channelNameRequired', defaultMessage: 'Channel name is required.' };

/**
 * Validates and trims a channel's name. In a private channel's encrypted metadata, a name that is too long would go
 * unnoticed.
 */
export function channelNameOf(text: string): string {
  const name = text.trim();
  if (!name) throw new Error(translate(NAME_REQUIRED));
  refuseLongName(name);
  return name;
}
