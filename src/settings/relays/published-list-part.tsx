import { ChevronDown } from 'lucide-react';
import { useContext, useState } from 'react';
import { useSetting } from '#src/core/config/use-setting.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { SettingsSearchContext } from '#src/shell/ui/settings/settings-contexts.ts';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { RelayBootstrapForm } from './relay-bootstrap-form.tsx';
import { INNER_ROWS, stripRelayScheme } from './setup-list-row.tsx';
import { usePublishedEntries } from './use-published-entries.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'relaysSettings.publishedList', defaultMessage: 'Published relay list' },
  notPublished: {
    id: 'relaysSettings.notPublished',
    defaultMessage: "Not published, so other Nostr apps can't find you.",
  },
  matches: { id: 'relaysSettings.publishedMatches', defaultMessage: 'How other Nostr apps find you. Matches Home.' },
  differs: {
    id: 'relaysSettings.publishedDiffers',
    defaultMessage: 'How other Nostr apps find you. Names {hosts}, unlike Home.',
  },
});

/** Rows for the published relay list, with which other apps find the account. */
export function PublishedListPart() {
  const { formatMessage } = useAppIntl();
  const home = useSetting('appRelays');
  const published = usePublishedEntries().map(({ url }) => url);
  const isSearch = useContext(SettingsSearchContext);
  const [isChosen, setIsChosen] = useState(false);
  const isOpen = isChosen || isSearch;
  const matches = published.length === home.length && published.every((url) => home.includes(url));
  const hosts = <span className="font-mono">{published.map(stripRelayScheme).join(', ')}</span>;
  return (
    <div className={cn('mt-2 border-t border-line', INNER_ROWS)}>
      <SettingsRow
        label={formatMessage(MESSAGES.title)}
        description={
          published.length === 0
            ? formatMessage(MESSAGES.notPublished)
            : formatMessage(matches ? MESSAGES.matches : MESSAGES.differs, { hosts })
        }
        expanded={isOpen}
        onClick={() => setIsChosen(!isOpen)}
      >
        <ChevronDown
          aria-hidden
          className={cn('size-3.5 stroke-2 text-muted-foreground transition-transform', isOpen && 'rotate-180')}
        />
      </SettingsRow>
      {isOpen && <RelayBootstrapForm />}
    </div>
  );
}
