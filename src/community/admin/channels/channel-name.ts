import { translate } from '#src/i18n/translate.ts';
import { refuseLongName } from '#src/community/protocol/editions/kind-editions.ts';

const NAME_REQUIRED = { id: 'useCommunityActions.channelNameRequired', defaultMessage: 'Channel name is required.' };

/** The name as the channel gets it. In a private channel's seal nobody would notice one that is too long. */
export function channelNameOf(text: string): string {
  const name = text.trim();
  if (!name) throw new Error(translate(NAME_REQUIRED));
  refuseLongName(name);
  return name;
}
