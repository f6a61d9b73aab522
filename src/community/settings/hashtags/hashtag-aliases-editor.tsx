import { X } from 'lucide-react';
import { useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { keepFocusInList } from '#src/shell/ui/focus/keep-focus-in-list.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { type HashtagAliases, readHashtagAliases } from '#src/community/admin/metadata/hashtag-aliases.ts';
import { useCommunityMetadata } from '#src/community/admin/metadata/use-community-metadata.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { withSynonym } from './plan-hashtag-aliases.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'hashtagAliases.title', defaultMessage: 'Hashtag synonyms' },
  description: {
    id: 'hashtagAliases.description',
    defaultMessage: 'Equivalent hashtags appear together in search, including older messages.',
  },
  canonical: { id: 'hashtagAliases.canonical', defaultMessage: 'Canonical hashtag' },
  synonym: { id: 'hashtagAliases.synonym', defaultMessage: 'Synonym' },
  add: { id: 'hashtagAliases.add', defaultMessage: 'Add' },
  remove: { id: 'hashtagAliases.remove', defaultMessage: 'Remove synonyms for {tag}' },
  invalid: { id: 'hashtagAliases.invalid', defaultMessage: 'Enter two different, unused hashtags.' },
  saveFailed: { id: 'hashtagAliases.saveFailed', defaultMessage: 'Could not save synonyms.' },
});

/** Edits hashtags that are synonyms. */
export function HashtagAliasesEditor() {
  const { formatMessage } = useAppIntl();
  const { can, community } = useCommunityPage();
  const { isUpdating, metadata, updateMetadata } = useCommunityMetadata(community);
  const [canonical, setCanonical] = useState('');
  const [synonym, setSynonym] = useState('');
  const [error, setError] = useState<string>();
  const groups = readHashtagAliases(metadata);
  /** `change` receives the latest groups, which others may have changed. */
  const save = async (change: (groups: HashtagAliases) => HashtagAliases): Promise<boolean> => {
    setError(undefined);
    try {
      await updateMetadata((newest) => ({ hashtagAliases: change(readHashtagAliases(newest)) }));
      return true;
    } catch (failure) {
      setError((failure instanceof Error && failure.message) || formatMessage(MESSAGES.saveFailed));
      return false;
    }
  };
  const add = async () => {
    if (!withSynonym(groups, canonical, synonym)) return setError(formatMessage(MESSAGES.invalid));
    const extend = (known: HashtagAliases) => {
      const next = withSynonym(known, canonical, synonym);
      if (!next) throw new Error(formatMessage(MESSAGES.invalid));
      return next;
    };
    if (!(await save(extend))) return;
    setCanonical('');
    setSynonym('');
  };
  const remove = (tag: string) =>
    save((known) => Object.fromEntries(Object.entries(known).filter(([each]) => each !== tag)));
  return (
    <section className="grid gap-3">
      <div>
        <h2 className="font-semibold">{formatMessage(MESSAGES.title)}</h2>
        <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.description)}</p>
      </div>
      <ul ref={keepFocusInList}>
        {Object.entries(groups).map(([tag, synonyms]) => (
          <li key={tag} className="flex min-h-9 items-center justify-between gap-2">
            <span className="min-w-0 wrap-anywhere">{`#${tag} ↔ ${synonyms.map((each) => `#${each}`).join(', ')}`}</span>
            {can.manageMetadata && (
              <IconButton
                label={formatMessage(MESSAGES.remove, { tag })}
                aria-disabled={isUpdating}
                onClick={() => isUpdating || void remove(tag)}
              >
                <X />
              </IconButton>
            )}
          </li>
        ))}
      </ul>
      {can.manageMetadata && (
        <form
          className="grid gap-2 sm:grid-cols-[1fr_1fr_auto]"
          onSubmit={(event) => {
            event.preventDefault();
            if (!isUpdating) void add();
          }}
        >
          <Input
            autoComplete="off"
            aria-label={formatMessage(MESSAGES.canonical)}
            placeholder={formatMessage(MESSAGES.canonical)}
            value={canonical}
            onChange={(event) => setCanonical(event.currentTarget.value)}
          />
          <Input
            autoComplete="off"
            aria-label={formatMessage(MESSAGES.synonym)}
            placeholder={formatMessage(MESSAGES.synonym)}
            value={synonym}
            onChange={(event) => setSynonym(event.currentTarget.value)}
          />
          <Button type="submit" busy={isUpdating} className="sm:h-auto">
            {formatMessage(MESSAGES.add)}
          </Button>
        </form>
      )}
      {error && <ErrorLine>{error}</ErrorLine>}
    </section>
  );
}
