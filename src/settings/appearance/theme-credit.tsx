import type { ThemeSource } from '#src/core/config/app-config.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';

const MESSAGES = messageDescriptorMap({
  credit: {
    id: 'themeSelector.credit',
    defaultMessage: '{unsaved, select, true {Not saved · by {name}} other {by {name}}}',
  },
  notSaved: { id: 'themeSelector.notSaved', defaultMessage: 'Not saved' },
});

interface ThemeCreditProps {
  readonly source: ThemeSource | undefined;
  /** Whether the account could save it in its library. */
  readonly unsaved?: boolean;
}

/** The theme's author, and whether it would be lost when another one is chosen. */
export function ThemeCredit({ source, unsaved = false }: ThemeCreditProps) {
  const { formatMessage } = useAppIntl();
  const name = useDisplayName(source?.pubkey, useAuthor(source?.pubkey).data?.metadata);
  if (source) return formatMessage(MESSAGES.credit, { name, unsaved: String(unsaved) });
  return unsaved ? formatMessage(MESSAGES.notSaved) : null;
}
