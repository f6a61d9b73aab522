import { Check, Copy, FolderGit2 } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import { useCopyWithToast } from '../../quotes/use-copy-with-toast.ts';
import { repositoryCloneUrl, type Repository } from './repository.ts';

const MESSAGES = messageDescriptorMap({
  copyCloneUrl: { id: 'embeddedNote.repository.copyCloneUrl', defaultMessage: 'Copy clone URL' },
  copied: { id: 'embeddedNote.repository.cloneUrlCopied', defaultMessage: 'Clone URL copied' },
  failed: { id: 'embeddedNote.repository.copyCloneUrlFailed', defaultMessage: "Couldn't copy clone URL" },
});
const MAX_TOPICS = 6;

/** A git repository with its clone URL. */
export function RepositoryCard({ repository }: { readonly repository: Repository }) {
  const { name, description, topics } = repository;
  const cloneUrl = repositoryCloneUrl(repository);
  return (
    <div className="grid grid-cols-[minmax(0,1fr)] gap-2">
      <div className="flex items-center gap-2 font-semibold">
        <FolderGit2 aria-hidden className="size-5 flex-none text-primary" />
        <span className="line-clamp-2 min-w-0 wrap-anywhere">{name}</span>
      </div>
      {description && <div className="line-clamp-3 wrap-anywhere text-muted-foreground">{description}</div>}
      {topics.length > 0 && (
        <div className="flex flex-wrap gap-1.5">
          {topics.slice(0, MAX_TOPICS).map((topic) => (
            <Pill key={topic}>
              <span className="max-w-40 truncate">{topic}</span>
            </Pill>
          ))}
        </div>
      )}
      {cloneUrl && <CloneUrl url={cloneUrl} />}
    </div>
  );
}

function CloneUrl({ url }: { readonly url: string }) {
  const { formatMessage } = useAppIntl();
  const { isCopied, copy } = useCopyWithToast(url, MESSAGES);
  const Icon = isCopied ? Check : Copy;
  return (
    <div className="flex items-center gap-1 rounded-md bg-wash ps-2.5">
      <code data-tip={url} className="min-w-0 flex-1 truncate text-sm">
        {url}
      </code>
      <IconButton label={formatMessage(MESSAGES.copyCloneUrl)} onClick={copy}>
        <Icon className="size-4" />
      </IconButton>
    </div>
  );
}
