import { useQuery } from '@tanstack/react-query';
import { ChevronRight, ExternalLink, FileText } from 'lucide-react';
import { useId, useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import type { CiJobResult } from '../model/ci-runs.ts';
import { loadCiLog } from './load-log.ts';

const MESSAGES = messageDescriptorMap({
  open: { id: 'gitTimeline.log.open', defaultMessage: 'Open the full log' },
  empty: { id: 'gitTimeline.log.empty', defaultMessage: 'No log output.' },
});

/** Caches logs while a page shows them. */
const ciLogKey = (url: string | undefined) => ['git', 'ci-log', url] as const;

/** A job's output. Loads the log when the user opens it. */
export function CiJobLog({ result }: { readonly result: CiJobResult }) {
  const { formatMessage } = useAppIntl();
  const { content, job, logs: url, name = job } = result;
  const [isOpen, setOpen] = useState(false);
  const id = useId();
  const { data, error, isFetching } = useQuery({
    queryKey: ciLogKey(url),
    queryFn: ({ signal }) => loadCiLog(url ?? '', signal),
    // A failed download isn't repeated when the user opens the log again.
    enabled: ({ state }) => isOpen && url !== undefined && state.status !== 'error',
    staleTime: Infinity,
    retry: 0,
  });
  const text = data ?? (url === undefined || error ? content.trim() && content : '');
  return (
    <div className="min-w-0">
      <div className="flex items-center gap-2 text-sm text-muted-foreground">
        <button
          type="button"
          aria-expanded={isOpen}
          aria-controls={id}
          className="flex min-w-0 items-center gap-1.5 hover:text-foreground touch:min-h-9"
          onClick={() => setOpen(!isOpen)}
        >
          <ChevronRight aria-hidden className={cn('size-4 flex-none transition-transform', isOpen && 'rotate-90')} />
          <FileText aria-hidden className="size-4 flex-none" />
          <span className="truncate">{name}</span>
          {isFetching && <Spinner className="size-3.5" />}
        </button>
        {url && (
          <a
            href={url}
            target="_blank"
            rel="noopener noreferrer"
            aria-label={formatMessage(MESSAGES.open)}
            data-tip={formatMessage(MESSAGES.open)}
            className="grid size-7 flex-none place-items-center hover:text-foreground touch:size-9"
          >
            <ExternalLink aria-hidden className="size-3.5" />
          </a>
        )}
      </div>
      {isOpen && (
        <div id={id} className="my-1 grid grid-cols-1 gap-1">
          {error && <ErrorLine>{error.message}</ErrorLine>}
          {text && (
            <pre
              // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- what scrolls can be reached by keyboard
              tabIndex={0}
              className="max-h-80 overflow-auto rounded-sm bg-wash p-2 text-xs wrap-anywhere whitespace-pre-wrap"
            >
              {text}
            </pre>
          )}
          {!text && !isFetching && !error && (
            <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.empty)}</p>
          )}
        </div>
      )}
    </div>
  );
}
