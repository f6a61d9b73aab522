import { List } from 'lucide-react';
import { Fragment, type ReactNode } from 'react';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { isAnonymousName, useProfileDisplayName } from '#src/shell/ui/people/display-name.ts';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import {
  DEFAULT_CURATOR_PUBKEYS,
  isDefaultCurationKeyword,
  parseCurationSource,
} from '#src/community/admin/listings/curation/curation-source.ts';

const MESSAGES = messageDescriptorMap({
  developers: { id: 'discoverCuration.developers', defaultMessage: 'OSTREL Developers' },
  developersDetail: { id: 'discoverCuration.developersDetail', defaultMessage: '{names}, and who they follow' },
  seedDetail: { id: 'discoverCuration.seedDetail', defaultMessage: 'And who they follow' },
  listBy: { id: 'discoverCuration.listBy', defaultMessage: 'A list by {name}' },
  unreadable: { id: 'discoverCuration.unreadable', defaultMessage: "Couldn't read this entry" },
});

/** The user or list behind an entry. */
export function CuratorEntry({ entry }: { readonly entry: string }) {
  const { formatMessage, locale } = useAppIntl();
  if (isDefaultCurationKeyword(entry)) {
    const places = DEFAULT_CURATOR_PUBKEYS.map((_, index) => String(index));
    const names = new Intl.ListFormat(locale, { type: 'conjunction' })
      .formatToParts(places)
      .map(({ type, value }, index) => (
        <Fragment key={index}>
          {type === 'element' ? <CuratorName pubkey={DEFAULT_CURATOR_PUBKEYS[Number(value)] ?? ''} /> : value}
        </Fragment>
      ));
    return (
      <Entry
        picture={
          <span className="flex flex-none -space-x-4">
            {DEFAULT_CURATOR_PUBKEYS.map((pubkey) => (
              <PersonAvatar key={pubkey} pubkey={pubkey} className="size-8 ring-2 ring-card" />
            ))}
          </span>
        }
        text={formatMessage(MESSAGES.developers)}
        detail={formatMessage(MESSAGES.developersDetail, { names })}
      />
    );
  }
  const parsed = parseCurationSource(entry);
  if (parsed.ok && parsed.curation.type === 'follows') {
    const { pubkey } = parsed.curation;
    return (
      <Entry
        picture={<PersonAvatar pubkey={pubkey} className="size-8 flex-none" />}
        text={<CuratorName pubkey={pubkey} />}
        detail={formatMessage(MESSAGES.seedDetail)}
      />
    );
  }
  if (parsed.ok && parsed.curation.type === 'list') {
    return (
      <Entry
        picture={
          <span aria-hidden className="grid size-8 flex-none place-items-center rounded-md bg-wash-2">
            <List className="size-4" />
          </span>
        }
        text={formatMessage(MESSAGES.listBy, { name: <CuratorName pubkey={parsed.curation.pubkey} /> })}
      />
    );
  }
  return (
    <Entry
      picture={<span className="size-8 flex-none" />}
      text={<span className="font-mono text-sm">{entry}</span>}
      detail={formatMessage(MESSAGES.unreadable)}
    />
  );
}

interface EntryProps {
  readonly picture: ReactNode;
  readonly text: ReactNode;
  readonly detail?: ReactNode;
}

const Entry = ({ detail, picture, text }: EntryProps) => (
  <>
    {picture}
    <span className="min-w-0">
      <span className="block truncate">{text}</span>
      {detail && <span className="block text-sm wrap-anywhere text-muted-foreground">{detail}</span>}
    </span>
  </>
);

/** The name in the profile, or the public key: curators are often strangers. */
function CuratorName({ pubkey }: { readonly pubkey: string }) {
  const { metadata } = useAuthor(pubkey).data ?? {};
  const name = useProfileDisplayName(metadata, pubkey);
  if (!isAnonymousName(name)) return <span className="font-medium">{name}</span>;
  const npub = safeNpubEncode(pubkey);
  return <span className="font-mono text-sm">{npub ? `${npub.slice(0, 12)}…` : pubkey.slice(0, 8)}</span>;
}
